import { formatMb } from '../../i18n/measures';
import type { Translate } from '../../i18n/provider';
import type { MapDownload } from '../../services/offline-map/downloadJob';

/** One line on a map download: what it does or waits for, and how much has arrived. */
export function progressText(download: MapDownload, t: Translate): string {
  const text = phaseText(download, t);
  return download.auto && download.phase !== 'waiting' ? `${t('mapUpdateAuto')} · ${text}` : text;
}

function phaseText({ phase, bytes, total, ...paused }: MapDownload, t: Translate): string {
  const amount = `${formatMb(bytes)} / ${formatMb(total)}`;
  if (phase === 'verifying') return t('verifying');
  if (phase === 'waiting') return t('mapUpdateWaiting');
  if (phase === 'downloading') return `${t('downloading')} ${amount}`;
  if (paused.checkEnded) return t('mapCheckEnded');
  if (paused.interrupted && bytes >= total) return t('verifying');
  const reason = paused.wifi
    ? 'mapUpdateWaitingWifi'
    : paused.serverFails
      ? 'mapServerFails'
      : paused.interrupted
        ? 'mapDownloadInterrupted'
        : 'paused';
  return bytes > 0 ? `${t(reason)} · ${amount}` : t(reason);
}
