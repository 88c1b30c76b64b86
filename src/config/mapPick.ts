import type { Feature, Position } from 'geojson';
import type { LatLon } from '../nav/geo/frame';

/** Zooms from which a dropped pin is named by building or street, and by settlement. */
export const BUILDING_ZOOM = 13;
export const SETTLEMENT_ZOOM = 9;

/** Half the side, in points, of the square around a touch in which features are looked for. */
export const FINGER_PT = 24;

export function pinLevel(zoom: number): 'building' | 'settlement' | null {
  if (zoom >= BUILDING_ZOOM) return 'building';
  return zoom >= SETTLEMENT_ZOOM ? 'settlement' : null;
}

export interface StreetPick {
  name: string;
  /** Null when the street has no English name of its own. */
  nameEn: string | null;
}

/** The named line nearest to a point; of equally near ones, the first. */
export function nearestStreet(features: Feature[], point: LatLon): StreetPick | null {
  let best: Feature | null = null;
  let bestDistance = Number.POSITIVE_INFINITY;
  for (const feature of features) {
    if (!isName(feature.properties?.name)) continue;
    for (const line of linesOf(feature)) {
      const distance = distanceToLine(line, point);
      if (distance < bestDistance) {
        best = feature;
        bestDistance = distance;
      }
    }
  }
  if (!best?.properties) return null;
  const { name, name_en, 'name:en': nameColonEn } = best.properties;
  return { name, nameEn: [name_en, nameColonEn].find(en => isName(en) && en !== name) ?? null };
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function linesOf({ geometry }: Feature): Position[][] {
  if (geometry?.type === 'LineString') return [geometry.coordinates];
  return geometry?.type === 'MultiLineString' ? geometry.coordinates : [];
}

/** In degrees of latitude, which is enough to compare lines within one screen. */
function distanceToLine(line: Position[], { lat, lon }: LatLon): number {
  const lonScale = Math.cos((lat * Math.PI) / 180);
  let nearest = Number.POSITIVE_INFINITY;
  for (let i = 1; i < line.length; i++) {
    const [aLon, aLat] = line[i - 1];
    const [bLon, bLat] = line[i];
    const x = (aLon - lon) * lonScale;
    const y = aLat - lat;
    const dx = (bLon - aLon) * lonScale;
    const dy = bLat - aLat;
    const square = dx * dx + dy * dy;
    const t = square === 0 ? 0 : Math.min(1, Math.max(0, -(x * dx + y * dy) / square));
    nearest = Math.min(nearest, Math.hypot(x + t * dx, y + t * dy));
  }
  return nearest;
}
