import { useEffect } from 'react';
import { View } from 'react-native';
import { useHasUsableMap } from '../../config/packStyle';
import { useT } from '../../i18n/provider';
import { useFocused, useScreens } from '../../platform/screens';
import { onDownloadNetwork } from '../../services/offline-map/downloadNetwork';
import { offlineMaps } from '../../services/offline-map/offlineMaps';
import { ScreenContent } from '../../theme/page';
import { SetupHeading } from '../setup/SetupPage';
import { bringFirstMap } from './bringFirstMap';
import { RegionDownloads } from './RegionDownloads';

/** Stands before the home screen until there is a map to show. */
export function MapSetup() {
  const { t } = useT();
  const { place, back } = useScreens();
  const hasMap = useHasUsableMap();
  // Going back closes the screen in front, which may be another one that the driver has opened meanwhile.
  const isInFront = useFocused();
  useEffect(() => {
    if (hasMap && isInFront && place > 0) back();
  }, [hasMap, isInFront, place, back]);
  useEffect(() => (hasMap ? undefined : bringFirstMap(offlineMaps, onDownloadNetwork)), [hasMap]);
  return (
    <ScreenContent fullScreen>
      <View style={{ gap: 14, paddingTop: 16 }}>
        <SetupHeading icon="download" title={t('mapSetupTitle')} body={t('mapSetupBody')} />
      </View>
      <RegionDownloads />
    </ScreenContent>
  );
}
