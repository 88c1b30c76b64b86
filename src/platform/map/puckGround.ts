import type { Map as MapLibreMap } from 'maplibre-gl';
import { radians } from '../degrees';
import { EQUATOR_M, mercatorY, WORLD_PT } from './mercator';
import type { LatLon } from './types';

/** How the camera sees the ground around a place. */
export interface Ground {
  pxPerM: number;
  /** Lays a drawing of that scale, made around the place's point on the screen, down on the ground. */
  transform: string;
}

/** Exact also far from the camera: what is laid down there is as large as the streets around it. */
export function groundAt(map: MapLibreMap, place: LatLon, at: { x: number; y: number }): Ground {
  const middle = map.getCenter();
  const pin = map.project(middle);
  const worldPx = WORLD_PT * 2 ** map.getZoom();
  const east = ((place.lon - middle.lng) / 360) * worldPx;
  const south = ((mercatorY(middle.lat) - mercatorY(place.lat)) / (2 * Math.PI)) * worldPx;
  const turn = radians(map.getBearing());
  const right = east * Math.cos(turn) + south * Math.sin(turn);
  const down = south * Math.cos(turn) - east * Math.sin(turn);
  const cameraPx = map.transform.height / 2 / Math.tan(radians(map.getVerticalFieldOfView()) / 2);
  return {
    pxPerM: worldPx / (EQUATOR_M * Math.cos(radians(place.lat))),
    transform:
      `translate(${(pin.x - at.x).toFixed(1)}px, ${(pin.y - at.y).toFixed(1)}px) ` +
      `perspective(${cameraPx.toFixed(1)}px) rotateX(${map.getPitch().toFixed(2)}deg) ` +
      `translate(${right.toFixed(1)}px, ${down.toFixed(1)}px)`,
  };
}
