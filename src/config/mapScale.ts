import { rad } from '../nav/geo/angle';
import { EQUATOR_M, WORLD_PT } from '../platform/map/mercator';

/** Metres of ground under one point of the screen. */
export function metresPerPoint(lat: number, zoom: number): number {
  return (EQUATOR_M * Math.cos(rad(lat))) / (WORLD_PT * 2 ** zoom);
}

export interface CircleFit {
  radiusM: number;
  /** How large the circle should be on the screen. */
  radiusPt: number;
  maxZoom: number;
  minZoom?: number;
}

/** The zoom, in halves, at which a circle on the ground still fits into one on the screen. */
export function fitCircleZoom(lat: number, { radiusM, radiusPt, maxZoom, minZoom = 9 }: CircleFit): number {
  if (!(radiusM > 0 && radiusPt > 0)) return maxZoom;
  const zoom = Math.log2((radiusPt * metresPerPoint(lat, 0)) / radiusM);
  return zoom >= maxZoom ? maxZoom : Math.max(minZoom, Math.floor(2 * zoom) / 2);
}
