// @vitest-environment happy-dom
import { cleanup } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import { offlineMaps } from '../../services/offline-map/offlineMaps';
import { button, newDrawingPhone, openScreen } from '../testing/drawnScreen';
import { RegionDownloads } from './RegionDownloads';

vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  offlineMaps.packs.showDownload({ download: null });
});

test('the first map, left half-way, can be resumed or dropped before the list of maps is there', async () => {
  const download = { region: 'odesa', phase: 'paused', bytes: 5e6, total: 9e6, auto: false } as const;
  offlineMaps.packs.showDownload({ download });
  await openScreen(RegionDownloads);
  expect(button(en.resume)).not.toBeNull();
  expect(button(en.cancel)).not.toBeNull();
});
