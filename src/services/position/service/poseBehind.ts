import { feltDrivenS } from './lastNews';
import { createNavigator } from './navigatorRun';
import type { PositionState } from './state';
import { clearPose } from './storedPoses';

/** So long the phone must have felt the road. */
const LEAST_DRIVEN_S = 3;
/** The sensors need a moment to start, and a second tells nothing. */
const MOST_STOOD_S = 3;

/**
 * Called with the car's first word, that it drives. Where the phone has felt no standing car since the app was opened, that
 * was in mid-drive: the parked pose, from which the navigator started, lies behind the car, and nobody knows how far.
 */
export function leavePoseBehind(s: PositionState): void {
  const { deps, run, motion } = s;
  const { openedParked, status } = run.pose;
  if (!openedParked || status !== 'unverified') return;
  const nowUs = deps.nowUs();
  const felt = motion.until(nowUs);
  const { tUs, motion: then } = openedParked;
  const drivenS = feltDrivenS(then, felt);
  const stoodS = (nowUs - tUs) / 1e6 - drivenS - (felt.carriedS - then.carriedS);
  if (drivenS < LEAST_DRIVEN_S || stoodS > MOST_STOOD_S) return;
  deps.note('nav restart: the app was opened in mid-drive, so the parked pose lies behind the car');
  clearPose(s);
  createNavigator(s);
  deps.poseBehind();
}
