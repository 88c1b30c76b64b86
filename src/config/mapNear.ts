import type { FeatureCollection, Point } from 'geojson';
import type { LatLon } from '../nav/geo/frame';
import { haversineM } from '../nav/geo/geodesy';
import type { SearchIndex } from '../nav/search/searchIndex';
import { collect, pointFeatures } from './mapFeatures';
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

/** For labels of the map's own tiles: those out of sight take no room from others. */
export function nearFilter(near: LatLon, radiusM: number, base?: unknown): unknown {
  const close = ['<', distanceTo(near), radiusM + NEAR_FADE_M];
  return base ? ['all', base, close] : close;
}

export function nearOpacity(near: LatLon, radiusM: number): unknown {
  return ['interpolate', ['linear'], distanceTo(near), radiusM, 1, radiusM + NEAR_FADE_M, 0];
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
  const houses = index.housesNear(near, NUMBERS_REACH_M);
  return pointFeatures(houses, house => ({ n: house.house, o: numberOpacity(near, house) }));
}

/** Those of the points that show around the car, with their opacity `o`; without a car all of them. */
export function nearPoints<Properties>(
  { features }: FeatureCollection<Point, Properties>,
  near: LatLon | null,
): FeatureCollection<Point, Properties & { o: number }> {
  const faded = features.map(feature => {
    const [lon, lat] = feature.geometry.coordinates;
    const o = near ? numberOpacity(near, { lat, lon }) : 1;
    return { ...feature, properties: { ...feature.properties, o } };
  });
  return collect(faded.filter(({ properties }) => properties.o > 0));
}

const NUMBERS_REACH_M = NEAR_NUMBERS_M + NEAR_FADE_M;

function numberOpacity(near: LatLon, at: LatLon): number {
  return Math.min(1, Math.max(0, (NUMBERS_REACH_M - haversineM(near, at)) / NEAR_FADE_M));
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
