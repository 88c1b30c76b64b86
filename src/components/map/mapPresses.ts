import { STREET_PICK_LAYER } from '../../config/mapLabels';
import { BUILDING_ZOOM, FINGER_PT, nearestStreet, type StreetPick } from '../../config/mapPick';
import type { MapPress, MapViewHandle } from '../../platform/map';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { ALTERNATIVE_PICK_LAYERS } from './layers/RouteLayers';
import { pressedAlternative } from './layers/routeLineStart';

type PressedMap = Pick<MapViewHandle, 'renderedFeatures' | 'toMap'>;

/** What lies under a finger that rests on the map. */
export interface MapPick {
  zoom: number;
  street: StreetPick | null;
  /** Absent when the map can't tell. */
  onBuilding?: boolean;
}

const BUILDING_LAYERS = ['building', 'building-3d'];

export async function pickAt(map: PressedMap | null, press: MapPress, zoom: number): Promise<MapPick> {
  if (!map || zoom < BUILDING_ZOOM) return { zoom, street: null };
  const { x, y } = press;
  try {
    const [streets, buildings] = await Promise.all([
      map.renderedFeatures(fingerAt(x, y), [STREET_PICK_LAYER]),
      map.renderedFeatures([x, y], BUILDING_LAYERS),
    ]);
    return { zoom, street: nearestStreet(streets, press), onBuilding: buildings.length > 0 };
  } catch {
    // A pin without a street's name is still a pin.
    return { zoom, street: null };
  }
}

/** The place in the list of the alternative route that a tap is for. */
export async function alternativeAt(
  map: PressedMap | null,
  x: number,
  y: number,
  route: RouteSnapshot | null,
): Promise<number | null> {
  if (!map) return null;
  try {
    const [press, features] = await Promise.all([
      map.toMap(x, y),
      map.renderedFeatures(fingerAt(x, y), ALTERNATIVE_PICK_LAYERS),
    ]);
    return pressedAlternative(features, press, route);
  } catch {
    return null;
  }
}

function fingerAt(x: number, y: number): [number, number, number, number] {
  return [x - FINGER_PT, y - FINGER_PT, x + FINGER_PT, y + FINGER_PT];
}
