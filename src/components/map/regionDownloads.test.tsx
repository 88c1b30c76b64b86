// @vitest-environment happy-dom
import { act, cleanup } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import type { InstalledMaps } from '../../services/offline-map/installedMaps';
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

test('a damaged map is not called ready, also while the list of maps cannot be had', async () => {
  const region = { region: 'odesa', name: { uk: 'Одеса', en: 'Odesa' }, bounds: [30, 46, 31, 47], size: 5 };
  const odesa = { ...region, osm_date: '2026-01-01', md5: 'a', search: { size: 5, md5: 'b' } };
  const whole = { common: null, regions: { odesa }, active: 'odesa' } as unknown as InstalledMaps;
  const { container } = await openScreen(RegionDownloads);
  act(() => offlineMaps.packs.saveInstalled(whole));
  expect(container.textContent).toContain(en.readyOffline);
  await act(() => offlineMaps.broken.checkAll());
  expect(container.textContent).not.toContain(en.readyOffline);
  expect(container.textContent).toContain(en.mapDamaged);
});
