import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { MapDownload } from '../../services/offline-map/downloadJob';
import { cancelDownload, pauseDownload, resumeDownload } from '../../services/offline-map/offlineMaps';
import { ScreenAction } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { ProgressBar } from '../../theme/progressBar';
import { T } from '../../theme/text';
import { progressText } from './progressText';

/** How far the map download is, what it waits for, and what the driver can do about it. */
export function DownloadProgress({ download }: { download: MapDownload }) {
  const { t } = useT();
  const { text2 } = usePalette();
  const { phase, bytes, total } = download;
  return (
    <>
      <T size={13} color={text2} style={styles.text}>
        {progressText(download, t)}
      </T>
      <ProgressBar done={bytes} total={total} />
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
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
});
