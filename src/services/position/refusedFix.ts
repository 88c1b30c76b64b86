import type { RawFix, ShownPosition } from './shownPosition';

/** Where the satellites would put the car while they are not believed: the map's "GPS?". */
export function refusedFix(position: ShownPosition | null): RawFix | null {
  if (position?.trust !== 'UNTRUSTED') return null;
  // Wi-Fi fixes are among the raw ones; the question is about the satellites.
  return position.satelliteFix ?? position.rawGnss ?? null;
}
