import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { MapDownload } from '../../services/offline-map/downloadJob';
import {
  cancelDownload,
  getMapPacks,
  pauseDownload,
  resumeDownload,
} from '../../services/offline-map/offlineMaps';
import { releaseFingerprint } from '../../services/offline-map/releases';
import { skipMap } from '../../services/updates/updateCenter';
import { ScreenAction } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { ProgressBar } from '../../theme/progressBar';
import { T } from '../../theme/text';
import { progressText } from './progressText';

/** How far the map download is, what it waits for, and what the driver can do about it. */
export function DownloadProgress({ download }: { download: MapDownload }) {
  const { t } = useT();
  const { phase, bytes, total } = download;
  return (
    <DownloadPanel
      text={progressText(download, t)}
      done={bytes}
      total={total}
      onPause={phase === 'downloading' ? pauseDownload : undefined}
      onResume={phase === 'paused' ? () => void resumeDownload() : undefined}
      onCancel={phase === 'verifying' ? undefined : () => cancel(download)}
    />
  );
}

export interface DownloadPanelProps {
  text: string;
  done: number;
  total: number;
  /** A button for each that is given. */
  onPause?(): void;
  onResume?(): void;
  onCancel?(): void;
}

export function DownloadPanel({ text, done, total, onPause, onResume, onCancel }: DownloadPanelProps) {
  const { text2 } = usePalette();
  return (
    <>
      <T size={13} color={text2} style={styles.text}>
        {text}
      </T>
      <ProgressBar done={done} total={total} />
      <View style={styles.actions}>
        {onPause && <ScreenAction compact secondary labelKey="pause" onPress={onPause} />}
        {onResume && <ScreenAction compact labelKey="resume" onPress={onResume} />}
        {onCancel && <ScreenAction compact secondary labelKey="cancel" onPress={onCancel} />}
      </View>
    </>
  );
}

/** An update that came by itself would otherwise come again. */
function cancel({ auto, region }: MapDownload): void {
  const { catalog } = getMapPacks();
  const release = auto && catalog && releaseFingerprint(catalog, region);
  if (release) skipMap(release);
  cancelDownload();
}

const styles = StyleSheet.create({
  text: { fontVariant: ['tabular-nums'] },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
});
