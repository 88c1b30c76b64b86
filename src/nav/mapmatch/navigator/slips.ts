import { startMapMatch } from './mapMatching';
import type { NavState } from './state';
import { TrackedFilter } from './trackedFilter';
import type { Slip } from './witnesses';

/** Goes back to where the car is by its own instruments, before the fixes led the filter astray. */
export function undoSlip(s: NavState, { ekf }: Slip): void {
  s.filter = new TrackedFilter(ekf);
  if (s.lastTUs !== null) s.filter.remember(s.lastTUs);
  if (s.twin) s.twin = s.filter.clone();
  s.anchor = null;
  s.alignPoints = [];
  s.rejectedSat = 0;
  s.witnesses.clear();
  s.stats.slips += 1;
  startMapMatch(s);
}
