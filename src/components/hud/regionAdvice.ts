import { rad } from '../../nav/geo/angle';
import { DEGREE_M, type LatLon } from '../../nav/geo/frame';
import { distanceToLine, inRing } from '../../nav/geo/lines';
import type { CatalogRegion, MapCatalog } from '../../services/offline-map/catalog';
import {
  type InstalledMaps,
  type InstalledRegion,
  installedRegion,
} from '../../services/offline-map/installedMaps';
import type { ShownPosition } from '../../services/position/shownPosition';

/** A car at the region's edge must not see offers come and go. */
export const OUTSIDE_MARGIN_M = 1000;
/** Rougher positions may lie in any region. */
export const REGION_CHECK_MAX_ACCURACY_M = 5000;

type Shape = Pick<CatalogRegion, 'bounds' | 'outline'>;

/** Where the car is, and how far beyond a region it counts as inside. */
export interface CheckPoint {
  at: LatLon;
  marginM: number;
}

/** What to do about the map: nothing, use another installed region, fetch one, or look for one. */
export type RegionAdvice =
  | { kind: 'inside' }
  | { kind: 'switch'; region: InstalledRegion }
  /** `size` is that of all its files. */
  | { kind: 'download'; region: CatalogRegion }
  | { kind: 'outside' };

/** Null for a position that says nothing about regions. */
export function regionCheckPoint({ trust, accuracyM, lat, lon }: ShownPosition): CheckPoint | null {
  if (trust === 'UNTRUSTED' || !(accuracyM <= REGION_CHECK_MAX_ACCURACY_M)) return null;
  return { at: { lat, lon }, marginM: Math.max(OUTSIDE_MARGIN_M, accuracyM) };
}

/** Whether the point lies in a region, or nearer to it than the margin. */
export function regionContains({ bounds, outline }: Shape, at: LatLon, marginM = 0): boolean {
  const [west, south, east, north] = bounds;
  const { lat, lon } = at;
  const byLat = marginM / DEGREE_M;
  const byLon = byLat / Math.cos(rad(lat));
  if (lon < west - byLon || lon > east + byLon || lat < south - byLat || lat > north + byLat) return false;
  // Without a shape, the box is all that is known. Each ring is an area of its own: none cuts a hole.
  if (!outline?.length || outline.some(ring => inRing([lon, lat], ring))) return true;
  return marginM > 0 && outline.some(ring => distanceToLine(ring, at) * DEGREE_M < marginM);
}

/** Of the regions that hold the point, the smallest has most to say about it. */
export function smallestRegionAt<Region extends Shape>(regions: Region[], at: LatLon): Region | null {
  const area = ({ bounds: [west, south, east, north] }: Region) => (east - west) * (north - south);
  return regions
    .filter(region => regionContains(region, at))
    .reduce<Region | null>((best, region) => (best && area(best) <= area(region) ? best : region), null);
}

export function adviseRegion(
  active: InstalledRegion,
  installed: InstalledRegion[],
  catalog: CatalogRegion[],
  { at, marginM }: CheckPoint,
): RegionAdvice {
  if (regionContains(active, at, marginM)) return { kind: 'inside' };
  const others = installed.filter(({ region }) => region !== active.region);
  const here = smallestRegionAt(others, at);
  if (here) return { kind: 'switch', region: here };
  const offered = smallestRegionAt(catalog, at);
  return offered ? { kind: 'download', region: offered } : { kind: 'outside' };
}

/** Null while there is no region in use, or no position to judge it by. */
export function advise(
  installed: InstalledMaps,
  catalog: MapCatalog | null,
  point: CheckPoint | null,
): RegionAdvice | null {
  const active = installedRegion(installed, installed.active);
  if (!point || !active) return null;
  const offered = catalog?.regions ?? [];
  // Regions that were installed long ago have no shape of their own.
  const shaped = (region: InstalledRegion): InstalledRegion => ({
    ...region,
    outline: region.outline ?? offered.find(other => other.region === region.region)?.outline,
  });
  const whole = (region: CatalogRegion): CatalogRegion => ({
    ...region,
    size: (region.size || 0) + (region.graph?.size ?? 0) + (region.search?.size ?? 0),
  });
  return adviseRegion(
    shaped(active),
    Object.values(installed.regions).map(shaped),
    offered.map(whole),
    point,
  );
}
