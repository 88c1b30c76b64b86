import type { LatLon } from '../../../nav/geo/frame';
import type { RouteStop } from '../routeSnapshot';

// How notes in the trip log put things.

export function coordinates({ lat, lon }: LatLon): string {
  return `${lat.toFixed(5)},${lon.toFixed(5)}`;
}

export function label(stop: LatLon & Pick<Partial<RouteStop>, 'name' | 'category'>): string {
  return `${stop.name ?? stop.category ?? 'point'} (${coordinates(stop)})`;
}

export function km(metres: number): string {
  return `${(metres / 1000).toFixed(metres < 10_000 ? 2 : 1)} km`;
}

export function minutes(seconds: number): string {
  return `${Math.round(seconds / 60)} min`;
}

export function signedMinutes(seconds: number): string {
  return `${seconds < 0 ? '−' : '+'}${minutes(Math.abs(seconds))}`;
}
