import type { NavFix } from '../../../nav/mapmatch/inputs';
import type { FixStatus } from '../../../nav/mapmatch/navigator/navRecords';
import { saveCalibration } from './carMemory';
import { createNavigator } from './navigatorRun';
import { carAnswers, isInUse, type PositionState } from './state';
import { leaveParkedPose } from './storedPoses';

/** Nobody walks or cycles so fast. */
const DRIVING_MPS = 7;

/**
 * A car in use that falls silent and whose phone drives on is under way, whatever its last word was: an adapter is lost
 * whenever the engine is started anew. Who parks and takes a taxi needs longer for that.
 */
export function followSilentCar(s: PositionState, fix: NavFix, status: FixStatus): void {
  const { tUs, speedMps = 0 } = fix;
  if (carAnswers(s) || speedMps < DRIVING_MPS || !isInUse(s)) return;
  s.arrived.droveOnUs = tUs;
  leaveParkedPose(s);
  // The navigator takes no fix while it holds the car where the phone was last touched.
  if (status !== 'parked') return;
  s.deps.note('nav restart: the silent car has driven on');
  saveCalibration(s);
  createNavigator(s);
  // The new one begins with this fix: the next may be jammed.
  s.queue.add({ tUs, fix });
}
