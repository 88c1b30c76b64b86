import type { MapStyle } from '../../config/mapStyle';
import type { WorldOutline } from '../../config/mapWorld';
import { readActiveStyle, readActiveWorld } from '../../services/offline-map/activeFiles';
import { type InstalledMaps, installedRegion } from '../../services/offline-map/installedMaps';

/** What a map of the active region draws from, all of it in the file store. */
export interface ActiveRegion {
  bounds: [west: number, south: number, east: number, north: number];
  style: MapStyle;
  world: WorldOutline | null;
}

/** Null when no region is active, or when its files can't be used. */
export function readActiveRegion(installed: InstalledMaps): ActiveRegion | null {
  const record = installedRegion(installed, installed.active);
  if (!record) return null;
  try {
    const style = readActiveStyle(installed) as MapStyle | null;
    return style && { bounds: record.bounds, style, world: readActiveWorld(installed) };
  } catch (error) {
    console.error('the map style is damaged', error);
    return null;
  }
}
