import { expect, it } from 'vitest';
import { en } from '../../i18n/strings';
import type { MapDownload } from '../../services/offline-map/downloadJob';
import { progressText } from './progressText';

const HALF = { phase: 'paused', bytes: 5e6, total: 1e7 } as const;

it.each<[Partial<MapDownload>, string]>([
  [{ phase: 'downloading' }, 'Downloading 5.0 MB / 10.0 MB'],
  [{ phase: 'verifying' }, en.verifying],
  [{ phase: 'waiting', auto: true }, en.mapUpdateWaiting],
  [{}, 'Paused · 5.0 MB / 10.0 MB'],
  [{ bytes: 0 }, 'Paused'],
  [{ interrupted: true }, `${en.mapDownloadInterrupted} · 5.0 MB / 10.0 MB`],
  [{ interrupted: true, serverFails: true, bytes: 0 }, en.mapServerFails],
  [{ interrupted: true, bytes: 1e7 }, en.verifying],
  [
    { interrupted: true, wifi: true, auto: true, bytes: 0 },
    `${en.mapUpdateAuto} · ${en.mapUpdateWaitingWifi}`,
  ],
  [{ checkEnded: true, bytes: 1e7 }, en.mapCheckEnded],
])('tells what a download does: %j', (change, text) => {
  const download: MapDownload = { region: 'odesa', auto: false, ...HALF, ...change };
  expect(progressText(download, key => en[key])).toBe(text);
});
