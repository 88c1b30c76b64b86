import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { mapStyle } from '../../maps/style/style';
import * as files from '../platform/files.memory';
import { type InstalledMaps, packFile } from '../services/offline-map/installedMaps';
import type { MapStyle } from './mapStyle';
import { hasUsableMap, packStyle } from './packStyle';

beforeEach(() => {
  files.fake.reset();
  files.makeFolder(packFile('common'));
  files.writeText(packFile('odesa.pmtiles'), '');
  files.writeText(packFile('common/world.geojson'), '{}');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

function installed(style: string): InstalledMaps {
  files.writeText(packFile('common/style.json'), style);
  return {
    common: { osm_date: '2026-01-01' },
    regions: {
      odesa: {
        region: 'odesa',
        name: { uk: 'Одеса', en: 'Odesa' },
        bounds: [30, 46, 31, 47],
        osm_date: '2026-01-01',
        size: 0,
      },
    },
    active: 'odesa',
  };
}

it('makes one style for each scheme and language, until the maps change', () => {
  const maps = installed(JSON.stringify(mapStyle()));
  const landOf = (style: MapStyle | null) => style?.layers.find(({ id }) => id === 'background')?.paint;
  const day = packStyle(maps, 'light', 'uk');
  const night = packStyle(maps, 'dark', 'uk');
  expect(day?.sources).toHaveProperty('world');
  expect(landOf(night)).not.toEqual(landOf(day));
  expect(packStyle(maps, 'light', 'en')).not.toEqual(day);

  files.fake.calls.length = 0;
  expect([packStyle(maps, 'light', 'uk'), packStyle(maps, 'dark', 'uk')]).toEqual([day, night]);
  expect(packStyle(maps, 'light', 'uk')).toBe(day);
  expect(files.fake.calls).toEqual([]);
  expect(packStyle({ ...maps }, 'light', 'uk')).not.toBe(day);
});

it('does without a map whose style is damaged, and says so once', () => {
  const maps = installed('<html>');
  expect([packStyle(maps, 'light'), hasUsableMap(maps)]).toEqual([null, false]);
  expect(console.warn).toHaveBeenCalledExactlyOnceWith('Offline map style unreadable', expect.any(Error));
});
