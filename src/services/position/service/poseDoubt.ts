import type { FixOutcome } from '../../../nav/mapmatch/navigator/navRecords';
import type { TakenFix } from '../navigatorInputs';
import { createNavigator, reconsider } from './navigatorRun';
import { carAnswers, type PositionState } from './state';
import { clearPose } from './storedPoses';

/**
 * Satellites that put a parked car elsewhere may lie, and so may the place where it was parked: somebody may have driven it
 * without the app. Until it drives or the driver says so, nobody knows.
 */
export function doubtBySatellites(
  s: PositionState,
  { integrity, status, errorM = 0 }: FixOutcome,
  { isSatellite }: TakenFix,
): void {
  const { pose } = s.run;
  // Of a silent car the dot says nothing, so there is nothing to ask.
  if (integrity === 'far' && pose.wasParked && pose.status === 'unverified' && carAnswers(s)) {
    reconsider(s, 'nav restart: satellites have the car elsewhere');
    if (s.run.pose !== pose) return;
    const isNews = pose.doubted({ distanceM: errorM, bySatellites: true });
    const away = `${Math.round(errorM)} m away`;
    if (isNews) s.deps.note(`nav parked pose doubted: satellites ${away}, asking the driver`);
  } else if (pose.question?.bySatellites && isSatellite && status === 'accepted') {
    pose.question = null;
  }
}

/** The driver's answer whether the car is where the dot is; `onDone` comes with the navigator's answer. */
export function answerPoseQuestion(s: PositionState, here: boolean, onDone: () => void): void {
  const { run, host, deps } = s;
  const { question } = run.pose;
  if (!question || !host.nav) return;
  const { distanceM, bySatellites } = question;
  run.pose.question = null;
  const verdict = here ? 'confirmed' : 'rejected';
  const distance = `${bySatellites ? 'satellites' : 'Wi-Fi'} ${Math.round(distanceM)} m away`;
  const text = `nav parked pose ${verdict} by the driver (${distance})`;
  if (bySatellites && !here) {
    deps.note(text);
    clearPose(s);
    createNavigator(s, 'phone');
    onDone();
    return;
  }
  host.answerPose(here, taken => {
    if (s.run !== run) return;
    deps.note(`${text}${taken ? '' : ', too late'}`);
    if (taken) {
      run.pose.judged(verdict);
      if (!here) clearPose(s);
    }
    onDone();
  });
}
