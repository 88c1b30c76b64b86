import type { FeatureCollection, Point } from 'geojson';
import { rad } from '../nav/geo/angle';
import type { SearchIndex } from '../nav/search/searchIndex';
import type { Bounds } from '../platform/map';
import { pointFeatures } from './mapFeatures';

export const ENTRANCE_MINZOOM = 16;
/** Entrances are looked up from this zoom on, a little before they show. */
const AREA_MINZOOM = 15;
/** From its middle: of a larger view, only so much is looked up. */
const MOST_HALF_DEG = 0.015;
/** Added on each side, as a share of the width and the height. */
const MARGIN = 0.5;

/** The doors of houses in an area; `r` is what is written beside them, or "". */
export function entranceFeatures(
  index: Pick<SearchIndex, 'entrancesIn'> | null,
  area: Bounds | null,
): FeatureCollection<Point, { r: string }> | null {
  return index && area && pointFeatures(index.entrancesIn(...area), ({ ref }) => ({ r: ref ?? '' }));
}

/**
 * The area whose entrances are looked up: twice as wide and tall as what is in view, so that small moves of the
 * map need no new lookup, and never larger than a few streets.
 */
export function entranceArea(previous: Bounds | null, bounds: number[] | null, zoom: number): Bounds | null {
  if (bounds?.length !== 4 || !bounds.every(Number.isFinite) || !(zoom >= AREA_MINZOOM)) return previous;
  const [west, south, east, north] = bounds;
  const lat = (south + north) / 2;
  const lon = (west + east) / 2;
  const halfHeight = Math.min((north - south) / 2, MOST_HALF_DEG);
  const widest = MOST_HALF_DEG / Math.max(0.1, Math.cos(rad(lat)));
  const halfWidth = Math.min((east - west) / 2, widest);
  if (previous && contains(previous, boxAround(lat, lon, halfHeight, halfWidth))) return previous;
  const growth = 1 + 2 * MARGIN;
  return boxAround(lat, lon, halfHeight * growth, halfWidth * growth);
}

function boxAround(lat: number, lon: number, halfHeight: number, halfWidth: number): Bounds {
  return [lon - halfWidth, lat - halfHeight, lon + halfWidth, lat + halfHeight];
}

function contains(outer: Bounds, inner: Bounds): boolean {
  return outer[0] <= inner[0] && outer[1] <= inner[1] && outer[2] >= inner[2] && outer[3] >= inner[3];
}
