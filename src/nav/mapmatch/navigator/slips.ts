import type { DrEkf } from '../ekf';
import { startMapMatch } from './mapMatching';
import type { NavState } from './state';
import { TrackedFilter } from './trackedFilter';

/** Goes back to where a witness has the car, before the fixes led the filter astray. */
export function undoSlip(s: NavState, ekf: DrEkf): void {
  s.integrity.onSlipUndone();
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
