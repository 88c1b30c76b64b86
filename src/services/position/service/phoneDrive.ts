import { rad } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import type { NavFix } from '../../../nav/mapmatch/inputs';
import type { NavPose } from '../../../nav/mapmatch/navigator/navRecords';
import type { StoredPose } from '../calibrationStore';
import { USER_SIGMAS } from '../manualHold';
import { type PhoneEstimate, PhoneNavigator } from '../phoneOnly/phoneNavigator';
import { widened } from './carriedPose';
import { carAnswers, carOf, type PositionState } from './state';
import { isMoving, storePose } from './storedPoses';

/** Stands for the car where none is known. */
export const PHONE_CAR = 'phone';

/** A car that stands for so long is parked; at the end of the app less has to do. */
const STILL_S = 20;
const STILL_AT_END_S = 2;
/** Driven so far, the car is not where the driver put it. */
const RELEASE_M = 30;
const PARKED_HEADING_SIGMA_RAD = rad(10);

export function setPhoneOnly(s: PositionState, on: boolean): void {
  s.phone.on = on;
  s.deps.note(`nav phone-only ${on ? 'on' : 'off'}`);
  if (on) openPhone(s);
  else closePhone(s);
}

export function openPhone(s: PositionState): void {
  const { deps, phone } = s;
  if (!phone.on || phone.open || !s.capture || !deps.openPhoneGraph) return;
  const graph = deps.openPhoneGraph();
  if (!graph) {
    deps.note('nav phone-only: no road graph');
    return;
  }
  const car = carOf(s) ?? PHONE_CAR;
  const mount = deps.calibration.phoneMount(car);
  const engine = new PhoneNavigator(graph.graph, {}, mount);
  phone.open = { engine, graph, car, started: false, saved: false };
  phone.failedKey = null;
  deps.note(`nav phone-only engine on ${graph.key}${mount ? ', phone mount from storage' : ''}`);
  ask(s, () => engine.setRoute(phone.route));
  const start = findStart(s, car);
  if (start) startPhone(s, start.words, () => engine.start(start.pose));
  else deps.note("nav phone-only waits for a start: a GPS fix with a course, or the driver's placing");
}

export function closePhone(s: PositionState): void {
  savePhone(s, STILL_AT_END_S);
  s.phone.open?.graph.close();
  s.phone.open = null;
}

/** The active region or its release may be another one now. */
export function followRoadGraph(s: PositionState): void {
  const { phone, deps } = s;
  const key = deps.roadGraph?.current()?.key ?? null;
  if (phone.open && phone.open.graph.key !== key) closePhone(s);
  else if (phone.failedKey === null || phone.failedKey === key) return;
  openPhone(s);
}

export function savePhone(s: PositionState, stillS = STILL_S): void {
  const { deps, phone } = s;
  if (!phone.open) return;
  const { car } = phone.open;
  const seen = ask(s, engine => ({
    mount: engine.mount,
    pose: !carAnswers(s) && engine.stillForS >= stillS ? engine.estimate() : null,
  }));
  if (seen?.mount) deps.calibration.savePhoneMount(car, seen.mount, deps.nowMs());
  if (!seen?.pose) return;
  const { lat, lon, headingRad, accuracyM: posSigmaM } = seen.pose;
  const pose = { lat, lon, headingRad, posSigmaM, headingSigmaRad: PARKED_HEADING_SIGMA_RAD };
  for (const key of new Set([PHONE_CAR, car])) storePose(s, key, pose, deps.nowMs());
}

export function phoneImu(s: PositionState, samples: readonly ImuSample[]): void {
  const { phone, hold, deps } = s;
  const { open } = phone;
  if (!open) return;
  const drivenM = ask(s, engine => {
    for (const sample of samples) engine.onImu(sample);
    return engine.started ? engine.distanceSinceStartM : 0;
  });
  if (drivenM === null) return;
  if (open.engine.stillForS < STILL_S) {
    open.saved = false;
  } else if (open.engine.started && !open.saved) {
    open.saved = true;
    savePhone(s);
  }
  if (hold.current && drivenM > RELEASE_M && !carAnswers(s)) {
    hold.drop();
    deps.note('nav manual position released: the car drives (phone)');
  }
}

export function phoneFix(s: PositionState, fix: NavFix, trusted: boolean): void {
  startPhone(s, `GPS fix ±${Math.round(fix.hAccM)} m`, engine => engine.onFix(fix, trusted));
}

export function placePhone(s: PositionState, pose: NavPose): void {
  startPhone(s, "the driver's placing", engine => engine.place(pose));
}

export function setPhoneRoute(s: PositionState, route: readonly LatLon[] | null): void {
  s.phone.route = route;
  ask(s, engine => engine.setRoute(route));
}

/** Whether the phone speaks for the car now. */
export function phoneStandsIn(s: PositionState): boolean {
  return s.phone.on && !carAnswers(s);
}

/** With the distance driven since the engine's start. */
export function phoneEstimate(s: PositionState): (PhoneEstimate & { drivenM: number }) | null {
  const { phone, deps } = s;
  const told = ask(s, engine => ({
    estimate: engine.estimate(),
    drivenM: engine.distanceSinceStartM,
    notes: engine.takeNotes(),
    routeState: engine.started ? engine.routeState : phone.notedRoute,
  }));
  if (!told) return null;
  for (const note of told.notes) deps.note(`nav phone-only route: ${note}`);
  if (told.routeState !== phone.notedRoute) {
    phone.notedRoute = told.routeState;
    const words = { none: 'none', following: 'follows it', off: 'off it (the tracker alone)' };
    deps.note(`nav phone-only route: ${words[told.routeState]}`);
  }
  return told.estimate && { ...told.estimate, drivenM: told.drivenM };
}

/** Notes when this step gave the engine its start. */
function startPhone(s: PositionState, words: string, step: (engine: PhoneNavigator) => void): void {
  const { open } = s.phone;
  const started = ask(s, engine => {
    step(engine);
    return engine.started;
  });
  if (!open || !started || open.started) return;
  open.started = true;
  s.deps.note(`nav phone-only start (${words})`);
}

function findStart({ hold, deps }: PositionState, car: string): { pose: NavPose; words: string } | null {
  const { current } = hold;
  if (current) return { pose: { ...current, ...USER_SIGMAS }, words: 'manual position' };
  // One from the future was stored with a wrong clock, and would be the newest for years.
  const ageMs = ({ savedAt }: StoredPose) => Math.abs(deps.nowMs() - savedAt);
  const [newest] = [car, PHONE_CAR]
    .flatMap(key => deps.calibration.parkedPose(key) ?? [])
    .filter(pose => !isMoving(pose))
    .sort((a, b) => ageMs(a) - ageMs(b));
  if (!newest) return null;
  const minutes = Math.round((deps.nowMs() - newest.savedAt) / 60_000);
  return { pose: widened(newest), words: `parked pose, ${minutes} min old` };
}

/** Asks the engine. When it cannot read its roads it is given up until there are others. */
function ask<Answer>(s: PositionState, question: (engine: PhoneNavigator) => Answer): Answer | null {
  const { phone, deps } = s;
  const { open } = phone;
  if (!open) return null;
  try {
    return question(open.engine);
  } catch (error) {
    phone.failedKey = open.graph.key;
    phone.open = null;
    open.graph.close();
    deps.error(`phone-only engine stopped: ${(error as Error).message}`);
    deps.note('nav phone-only engine stopped: the road graph cannot be read');
    return null;
  }
}
