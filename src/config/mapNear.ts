import type { FeatureCollection, Point } from 'geojson';
import type { LatLon } from '../nav/geo/frame';
import { haversineM } from '../nav/geo/geodesy';
import type { SearchIndex } from '../nav/search/searchIndex';
import { pointFeatures } from './mapFeatures';
import type { MapStyle, StyleSource } from './mapStyle';

/** Within this distance of the car, house numbers, entrances and places show at full opacity... */
export const NEAR_NUMBERS_M = 250;
export const NEAR_POIS_M = 250;
/** ...and fade out over this one. */
export const NEAR_FADE_M = 70;
/** How far the car goes before the point follows: what is derived from it costs a lookup. */
export const NEAR_STEP_M = 40;

/** The point around which labels are narrowed; it keeps its identity while the car stays near it. */
export function nearPoint(previous: LatLon | null, position: LatLon | null): LatLon | null {
  if (!position) return null;
  if (previous && haversineM(previous, position) < NEAR_STEP_M) return previous;
  return { lat: position.lat, lon: position.lon };
}

export interface NearRange {
  radiusM: number;
  /** Features that show however far they are. */
  always?: unknown[];
}

export function nearFilter(near: LatLon | null, { radiusM, always }: NearRange, base?: unknown): unknown {
  if (!near) return base ?? ['all'];
  const close = ['<', distanceTo(near), radiusM + NEAR_FADE_M];
  const test = always ? ['any', always, close] : close;
  return base ? ['all', base, test] : test;
}

export function nearOpacity(near: LatLon | null, { radiusM, always }: NearRange): unknown {
  if (!near) return 1;
  const fading = ['interpolate', ['linear'], distanceTo(near), radiusM, 1, radiusM + NEAR_FADE_M, 0];
  return always ? ['case', always, 1, fading] : fading;
}

function distanceTo({ lat, lon }: LatLon): unknown[] {
  return ['distance', { type: 'Point', coordinates: [lon, lat] }];
}

/** The house numbers near the car: `n` the number, `o` its opacity. Null where the style's own ones stay. */
export function nearHouses(
  index: Pick<SearchIndex, 'housesNear'> | null,
  near: LatLon | null,
): FeatureCollection<Point, { n: string; o: number }> | null {
  if (!index || !near) return null;
  const reachM = NEAR_NUMBERS_M + NEAR_FADE_M;
  const opacity = (house: LatLon) =>
    Math.min(1, Math.max(0, (reachM - haversineM(near, house)) / NEAR_FADE_M));
  return pointFeatures(index.housesNear(near, reachM), house => ({ n: house.house, o: opacity(house) }));
}

/**
 * Lets the places draw from a copy of their source. The map reads a source anew when a layer's filter changes, which here
 * happens with every block that the car passes: streets and houses stay out of it.
 */
export function withPlacesApart(style: MapStyle): MapStyle {
  const copies: Record<string, StyleSource> = {};
  const layers = style.layers.map(layer => {
    const { source = '' } = layer;
    const read = style.sources?.[source];
    if (layer['source-layer'] !== 'poi' || !read) return layer;
    copies[`${source}-places`] = read;
    return { ...layer, source: `${source}-places` };
  });
  return { ...style, sources: { ...style.sources, ...copies }, layers };
}
