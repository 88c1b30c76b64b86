import { afterEach, it, vi } from 'vitest';
import { hasBrokenFile } from '../../services/offline-map/brokenFiles';
import type { InstalledMaps } from '../../services/offline-map/installedMaps';
import { offlineMaps } from '../../services/offline-map/offlineMaps';
import { handleMapLog } from './mapLog';

afterEach(() => void vi.restoreAllMocks());

it('finds the damage behind a tile that could not be drawn', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { packs } = offlineMaps;
  const odesa = { region: 'odesa', size: 5, md5: 'of other bytes' };
  packs.saveInstalled({ common: null, regions: { odesa }, active: 'odesa' } as unknown as InstalledMaps);
  handleMapLog({ level: 'error', tag: 'map', message: 'Failed to fetch' });
  await vi.waitUntil(() => hasBrokenFile(packs.getMapPacks().installed));
});
