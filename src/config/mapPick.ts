import type { Feature, Position } from 'geojson';
import type { LatLon } from '../nav/geo/frame';
import { distanceToLine } from '../nav/geo/lines';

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
