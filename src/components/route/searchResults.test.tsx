// @vitest-environment happy-dom
import { act, cleanup } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import type { InstalledMaps } from '../../services/offline-map/installedMaps';
import { offlineMaps } from '../../services/offline-map/offlineMaps';
import { newDrawingPhone, openScreen } from '../testing/drawnScreen';
import { NothingFound } from './SearchResults';

vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('a search that finds nothing says so when the file turns out to be damaged', async () => {
  const odesa = { region: 'odesa', size: 5, md5: 'a', search: { size: 5, md5: 'b' } };
  const installed = { common: null, regions: { odesa }, active: 'odesa' };
  const { container } = await openScreen(NothingFound);
  expect(container.textContent).toBe(en.noSearchResults);
  await act(() => {
    offlineMaps.packs.saveInstalled(installed as unknown as InstalledMaps);
    return offlineMaps.broken.checkAll();
  });
  expect(container.textContent).toBe(en.searchDamaged);
});
