import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { MapDownload } from '../../services/offline-map/downloadJob';
import { cancelDownload, pauseDownload, resumeDownload } from '../../services/offline-map/offlineMaps';
import { ScreenAction } from '../../theme/buttons';
import { Radius } from '../../theme/measures';
import { usePalette } from '../../theme/palette';
import { T } from '../../theme/text';
import { progressText } from './progressText';

/** How far the map download is, what it waits for, and what the driver can do about it. */
export function DownloadProgress({ download }: { download: MapDownload }) {
  const { t } = useT();
  const { text2, accent, secBg } = usePalette();
  const { phase, bytes, total } = download;
  const percent = total > 0 ? Math.min(100, (100 * bytes) / total) : 0;
  return (
    <>
      <T size={13} color={text2} style={styles.text}>
        {progressText(download, t)}
      </T>
      <View
        role="progressbar"
        aria-valuenow={Math.round(percent)}
        style={[styles.track, { backgroundColor: secBg }]}
      >
        <View style={[styles.bar, { width: `${percent}%`, backgroundColor: accent }]} />
      </View>
      <View style={styles.actions}>
        {phase === 'downloading' && (
          <ScreenAction compact secondary labelKey="pause" onPress={pauseDownload} />
        )}
        {phase === 'paused' && (
          <ScreenAction compact labelKey="resume" onPress={() => void resumeDownload()} />
        )}
        {phase !== 'verifying' && (
          <ScreenAction compact secondary labelKey="cancel" onPress={cancelDownload} />
        )}
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  text: { fontVariant: ['tabular-nums'] },
  track: { height: 6, borderRadius: Radius.pill, overflow: 'hidden' },
  bar: { height: '100%', borderRadius: Radius.pill },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
});
