import { noteWheelYaw } from './carMemory';
import type { PositionState } from './state';

/** Sums up a drive for the trip log. */
export function noteDriveEnd(s: PositionState): void {
  const { deps, timing, notes, host } = s;
  noteWheelYaw(s);
  timing.drain(host.nav?.mapMatcher);
  for (const line of [timing.endDrive(), deps.longTasks.endDrive()]) if (line) deps.note(line);
  if (host.nav) notes.roadCorrections(host.nav.stats);
}
