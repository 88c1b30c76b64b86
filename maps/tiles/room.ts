import { rad } from '../../src/nav/geo/angle';
import type { Box } from '../osm/extract';
import { MAX_ZOOM } from './cut';
import type { TileFeature } from './feature';

/** Half of what a name of two lines takes up on the screen, in points. */
const HALF_WIDTH_PT = 60;
const HALF_HEIGHT_PT = 20;

/** Points per degree of longitude at zoom 0. */
const DEGREE_PT = 512 / 360;

/**
 * The app draws the world around the region over the region's edge, which would cut the names there. So a name
 * near the edge waits for the zoom at which it has room.
 */
export function withRoomForName(feature: TileFeature, [west, south, east, north]: Box): TileFeature {
  const { geometry, properties, minZoom } = feature;
  if (geometry.type !== 'Point' || !properties.name) return feature;
  const [lon, lat] = geometry.coordinates;
  const across = Math.min(lon - west, east - lon) * DEGREE_PT;
  const upright = (Math.min(lat - south, north - lat) * DEGREE_PT) / Math.cos(rad(lat));
  const enlarged = Math.max(HALF_WIDTH_PT / across, HALF_HEIGHT_PT / upright);
  return { ...feature, minZoom: Math.min(MAX_ZOOM, Math.max(minZoom, Math.ceil(Math.log2(enlarged)))) };
}
