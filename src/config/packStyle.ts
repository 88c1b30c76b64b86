import type { Language } from '../i18n/languages';
import { useT } from '../i18n/provider';
import { readActiveStyle, readActiveWorld } from '../services/offline-map/activeFiles';
import type { InstalledMaps } from '../services/offline-map/installedMaps';
import { useMapPacks } from '../services/offline-map/offlineMaps';
import type { Scheme } from '../theme/palette';
import { finishStyle } from './mapFinish';
import { type MapPalette, stylePalette } from './mapPalette';
import type { MapStyle } from './mapStyle';

// Screens ask while they draw, and the style is large: each is made once for an installed-maps record, which is
// another object as soon as the maps change.
const styles = new WeakMap<InstalledMaps, Map<string, MapStyle | null>>();
const palettes = new WeakMap<MapStyle, MapPalette | null>();

/**
 * The active region's style as the app draws it, before the steps of a single screen. Null without a region, or when
 * its files can't be used. Without a language only its colours are right.
 */
export function packStyle(installed: InstalledMaps, scheme: Scheme, language?: Language): MapStyle | null {
  const made = remembered(styles, installed, () => new Map());
  return remembered(made, `${scheme} ${language}`, () => makeStyle(installed, scheme, language));
}

function makeStyle(installed: InstalledMaps, scheme: Scheme, language?: Language): MapStyle | null {
  try {
    const packed = readActiveStyle(installed) as MapStyle | null;
    return packed && finishStyle(packed, { scheme, language, world: readActiveWorld(installed) });
  } catch (error) {
    console.warn('Offline map style unreadable', error);
    return null;
  }
}

export function hasUsableMap(installed: InstalledMaps): boolean {
  return packStyle(installed, 'light') !== null;
}

export function useHasUsableMap(): boolean {
  return hasUsableMap(useMapPacks().installed);
}

/** The same object until the maps, the language or the scheme change. */
export function useMapStyle(scheme: Scheme): MapStyle | null {
  return packStyle(useMapPacks().installed, scheme, useT().language);
}

/** The map's key colours, for drawings that should look like it; null where there is no map to look like. */
export function useMapPalette(scheme: Scheme): MapPalette | null {
  const style = packStyle(useMapPacks().installed, scheme);
  return style && remembered(palettes, style, () => stylePalette(style));
}

interface Memory<Key, Value> {
  has(key: Key): boolean;
  get(key: Key): Value | undefined;
  set(key: Key, value: Value): unknown;
}

function remembered<Key, Value>(memory: Memory<Key, Value>, key: Key, make: () => Value): Value {
  if (!memory.has(key)) memory.set(key, make());
  return memory.get(key) as Value;
}
