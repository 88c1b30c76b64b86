import type { LatLon } from '../../nav/geo/frame';
import { Emitter } from '../../platform/emitter';

/** Where to begin; null: at the shown position. */
export interface PlacingRequest {
  at: LatLon | null;
}

const requested = new Emitter();
let pending: PlacingRequest | null = null;

/** Asks the home screen to let the driver place the car. Whoever asks leads back there. */
export function requestPlacing(at?: LatLon | null): void {
  pending = { at: at ? { lat: at.lat, lon: at.lon } : null };
  requested.emit();
}

export function takePlacingRequest(): PlacingRequest | null {
  const request = pending;
  pending = null;
  return request;
}

export const onPlacingRequest = requested.on;
