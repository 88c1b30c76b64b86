import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatMb } from '../../i18n/format';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { useInsets } from '../../platform/display';
import { onDownloadNetwork } from '../../services/offline-map/downloadNetwork';
import type { MapPacksState } from '../../services/offline-map/mapPackStore';
import { offlineMaps, plannedBytes, useMapPacks } from '../../services/offline-map/offlineMaps';
import { ScreenAction } from '../../theme/buttons';
import { PanelMaxWidth } from '../../theme/measures';
import { usePalette } from '../../theme/palette';
import { ScreenCard } from '../../theme/section';
import { T } from '../../theme/text';
import { bringFirstMap, firstRegion } from './bringFirstMap';
import { DownloadProgress } from './DownloadProgress';

/** Brings the first region and tells the driver how it goes. */
export function FirstMap() {
  const packs = useMapPacks();
  const { download, catalogError, downloadError } = packs;
  const { t, language } = useT();
  const { top, bottom } = useInsets();
  // The first report comes at once; later ones try again where a lost network was in the way.
  useEffect(() => onDownloadNetwork(network => void bringFirstMap(offlineMaps, { network })), []);

  const region = firstRegion(packs);
  const failed = (catalogError ?? downloadError) !== null;
  return (
    <View style={[styles.place, { paddingTop: top, paddingBottom: bottom }]}>
      <ScreenCard style={styles.card}>
        <T w="semibold" size={20} role="heading">
          {region?.name[language] ?? t(failed ? 'noMapYet' : 'mapSetupTitle')}
        </T>
        {download ? (
          <DownloadProgress download={download} />
        ) : failed ? (
          <Failure packs={packs} />
        ) : (
          <Offer packs={packs} />
        )}
      </ScreenCard>
    </View>
  );
}

const start = () => void bringFirstMap(offlineMaps, { byDriver: true });

function Failure({ packs }: { packs: MapPacksState }) {
  const { t } = useT();
  const { text2 } = usePalette();
  return (
    <>
      <T color={text2} role="alert">
        {t(failureText(packs))}
      </T>
      <ScreenAction labelKey="retry" onPress={start} />
    </>
  );
}

function failureText({ catalogError, catalogTooNew, downloadErrorKind }: MapPacksState): TextKey {
  if (catalogError) return catalogTooNew ? 'mapsNeedNewerApp' : 'mapsNotLoaded';
  return downloadErrorKind === 'space' ? 'mapNoSpace' : 'mapDownloadFailed';
}

function Offer({ packs }: { packs: MapPacksState }) {
  const { t } = useT();
  const { text2 } = usePalette();
  const region = firstRegion(packs);
  if (!packs.catalog || !region) return <T color={text2}>{t('appUpdateChecking')}</T>;
  return (
    <>
      <T color={text2}>{formatMb(plannedBytes(packs.catalog, region.region))}</T>
      <ScreenAction labelKey="download" onPress={start} />
    </>
  );
}

const styles = StyleSheet.create({
  place: { flex: 1, alignItems: 'center', justifyContent: 'center', marginHorizontal: 16 },
  card: { width: '100%', maxWidth: PanelMaxWidth, gap: 14, padding: 20 },
});
