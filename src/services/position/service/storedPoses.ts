import { deg, rad } from '../../../nav/geo/angle';
import { destinationAtBearing, haversineM } from '../../../nav/geo/geodesy';
import type { NavFix } from '../../../nav/mapmatch/inputs';
import type { FixOutcome, NavPose } from '../../../nav/mapmatch/navigator/navRecords';
import type { StoredPose } from '../calibrationStore';
import { carAnswers, carOf, isPhoneInCar, type PositionState } from './state';

/** While a car stands, people push it, park it anew or lean on the phone. */
const PARKED_WIDENING = { posSigmaM: 5, headingSigmaRad: rad(2) };

export const DRIVE_POSE_MAX_AGE_S = 120;
/** Within twenty seconds a car in town has often turned at a junction. */
const CARRY = { sigmaPerM: 0.3, headingSigmaPerS: rad(2.25), maxHeadingSigmaRad: rad(45) };

/** A car may have pulled away since its pose was stored, with this acceleration. */
const PULLS_AWAY_MS2 = 0.4;
/** On the whole a car that pulled away goes on at this speed. */
const DRIVES_ON_MPS = 4;

/** A car that has been silent for longer says nothing about where the navigator stands. */
const SAVE_PARKED_WITHIN_US = 150_000_000;

/** Where a car that was under way may be by now; null when that is too long ago to tell. */
export function carryDrivePose(
  pose: NavPose,
  ageS: number,
): (Omit<NavPose, 'speedMps'> & { carriedM: number }) | null {
  if (!(ageS >= 0 && ageS <= DRIVE_POSE_MAX_AGE_S)) return null;
  const { headingRad, posSigmaM, speedMps = 0 } = pose;
  const carriedM = speedMps * ageS;
  return {
    ...destinationAtBearing(pose, headingRad, carriedM),
    headingRad,
    posSigmaM: Math.hypot(posSigmaM, CARRY.sigmaPerM * carriedM, drivenOnM(ageS)),
    headingSigmaRad: headingSigmaAfter(pose, ageS),
    carriedM,
  };
}

/** A parked pose as a start: a little less certain than when it was stored. */
export function widened<Pose extends NavPose>(pose: Pose): Pose {
  return {
    ...pose,
    posSigmaM: Math.hypot(pose.posSigmaM, PARKED_WIDENING.posSigmaM),
    headingSigmaRad: Math.hypot(pose.headingSigmaRad, PARKED_WIDENING.headingSigmaRad),
  };
}

/** Where a car that waited with its engine running may be by now, if it was only a light. */
function perhapsDriven(pose: StoredPose, ageS: number): StoredPose {
  if (!pose.engineRan || !(ageS >= 0 && ageS <= DRIVE_POSE_MAX_AGE_S)) return pose;
  return {
    ...pose,
    posSigmaM: Math.hypot(pose.posSigmaM, drivenOnM(ageS)),
    headingSigmaRad: headingSigmaAfter(pose, ageS),
  };
}

function drivenOnM(ageS: number): number {
  return Math.min(DRIVES_ON_MPS * ageS, (PULLS_AWAY_MS2 / 2) * ageS * ageS);
}

function headingSigmaAfter({ headingSigmaRad }: NavPose, ageS: number): number {
  return Math.min(CARRY.maxHeadingSigmaRad, Math.hypot(headingSigmaRad, CARRY.headingSigmaPerS * ageS));
}

/** Starts the new navigator where the car was last. `late`: which car it is became known after the start. */
export function startFromStoredPose(s: PositionState, car: string, late: boolean): void {
  const { deps, run, stored } = s;
  const pose = deps.calibration.parkedPose(car);
  const isDrivePose = isMoving(pose);
  stored.isParked = pose !== null && !isDrivePose;
  run.pose.startedParked = false;
  if (!pose) return;
  const ageS = (deps.nowMs() - pose.savedAt) / 1000;
  const lateNote = late ? ', VIN known late' : '';
  if (!isDrivePose) {
    // Who looked away at a red light is still near it.
    const isNear = pose.engineRan && ageS <= DRIVE_POSE_MAX_AGE_S;
    const tUs = deps.nowUs();
    run.pose.openedParked = late || isNear ? null : { tUs, motion: s.motion.until(tUs) };
    startFrom(s, widened(perhapsDriven(pose, ageS)), () => {
      run.pose.startedParked = true;
      deps.note(`nav mode dr (parked pose, ${Math.round(ageS / 60)} min old${lateNote})`);
    });
    return;
  }
  const carried = carryDrivePose(pose, ageS);
  const age = `${Math.round(ageS)} s`;
  if (!carried) {
    deps.note(`nav pose saved while driving ${age} ago: not used`);
    return;
  }
  startFrom(s, carried, () => {
    const speed = `${Math.round((pose.speedMps ?? 0) * 3.6)} km/h`;
    const sigmas = `±${Math.round(carried.posSigmaM)} m, heading ±${inDegrees(carried.headingSigmaRad)}°`;
    const way = `carried ${Math.round(carried.carriedM)} m on at ${speed}`;
    deps.note(`nav mode dr (pose saved while driving, ${age} old, ${way}, ${sigmas}${lateNote})`);
  });
}

function startFrom(s: PositionState, pose: NavPose, onTaken: () => void): void {
  const { run, host } = s;
  const { lat, lon, headingRad, posSigmaM, headingSigmaRad, offRoad } = pose;
  run.pose.isStarting = true;
  const start: NavPose = { lat, lon, headingRad, posSigmaM, headingSigmaRad };
  if (offRoad) start.offRoad = true;
  host.startFromPose(start, taken => {
    run.pose.isStarting = false;
    if (!taken || s.run !== run) return;
    run.pose.status = 'unverified';
    onTaken();
  });
}

/** What a fix said of the pose that the navigator started from. */
export function judgePose(s: PositionState, { pose: word, errorM = 0 }: FixOutcome, fix: NavFix): void {
  if (!word) return;
  const { pose } = s.run;
  const away = `${Math.round(errorM)} m away (±${Math.round(fix.hAccM)} m)`;
  if (word === 'doubted') {
    if (!pose.question) s.deps.note(`nav parked pose doubted: Wi-Fi fix ${away}, asking the driver`);
    pose.question = { distanceM: errorM, bySatellites: false };
    return;
  }
  pose.status = word;
  pose.question = null;
  if (word === 'confirmed') {
    s.deps.note('nav parked pose confirmed');
    return;
  }
  s.deps.note(`nav parked pose rejected: fix ${away}`);
  if (isPhoneInCar(s)) clearPose(s);
  else keepPoseForCar(s, "the fix is the phone's");
}

/** The driver placed the car: what was thought of a stored pose is void. */
export function forgetPoseDoubt({ run }: PositionState): void {
  run.pose.question = null;
  run.pose.status = 'none';
}

/** The fixes put the phone elsewhere, but the phone is not in the car: that stands where it was left. */
export function keepPoseForCar(s: PositionState, reason: string): void {
  const { run, deps } = s;
  const car = carOf(s);
  if (run.pose.keptForCar || car === null) return;
  const pose = deps.calibration.parkedPose(car);
  if (!pose || isMoving(pose)) return;
  run.pose.keptForCar = true;
  run.pose.status = 'kept';
  deps.note(`nav parked pose kept in storage: the car isn't answering, so ${reason}`);
}

/** The car drives off: it isn't where it was parked. */
export function leaveParkedPose(s: PositionState): void {
  s.run.pose.keptForCar = false;
  if (s.stored.isParked) clearPose(s);
}

export function saveParkedPose(s: PositionState): void {
  const { run, deps, stored, host, arrived } = s;
  const { nav } = host;
  const pose = nav && !nav.restsOnStoredPose ? nav.parkedPose : null;
  // The navigator knows the place where the car last stood; a car that drove on in silence has left it.
  if (!pose || run.car === null || arrived.droveOnUs > arrived.speedUs) return;
  const { keptForCar, notedUnsaved } = run.pose;
  if (!keptForCar && deps.nowUs() - arrived.speedUs < SAVE_PARKED_WITHIN_US) {
    const isWaiting = arrived.engine === 'engine-running';
    storePose(s, run.car, isWaiting ? { ...pose, engineRan: true } : pose, deps.nowMs());
    if (!stored.isParked) {
      const heading = deg(pose.headingSigmaRad).toFixed(1);
      deps.note(`nav parked pose saved (heading ±${heading}°${pose.offRoad ? ', off the roads' : ''})`);
    }
    stored.isParked = true;
    return;
  }
  if (notedUnsaved) return;
  run.pose.notedUnsaved = true;
  const old = deps.calibration.parkedPose(run.car);
  const reason = keptForCar ? "the navigator follows the phone's fixes" : "the car hasn't answered lately";
  const distance = old ? `${Math.round(haversineM(old, pose))} m from the one stored` : 'none stored';
  deps.note(`nav parked pose not saved: ${reason}, so the pose may be the phone's (${distance})`);
}

/** The pose of a car under way, from which the next navigator can go on. False for a car that stands. */
export function saveDrivePose(s: PositionState): boolean {
  const { run, deps, stored } = s;
  const { nav } = s.host;
  const pose = nav?.drivePose;
  if (!nav || !pose || run.car === null) return false;
  // Exactly as old as the estimate, since the car is carried on from it by its age.
  const ageUs = Math.max(0, deps.nowUs() - (nav.estimate()?.tUs ?? deps.nowUs()));
  storePose(s, run.car, pose, deps.nowMs() - ageUs / 1000);
  stored.isParked = false;
  return true;
}

/** The driver says where the silent car stands. */
export function storePlacing(s: PositionState, car: string, pose: NavPose, placedAt: number): void {
  storePose(s, car, pose, placedAt);
  if (car === s.run.car) s.stored.isParked = true;
}

export function storePose(
  { deps, stored }: PositionState,
  car: string,
  pose: NavPose & { engineRan?: true },
  savedAt: number,
): void {
  deps.calibration.saveParkedPose(car, pose, savedAt);
  stored.copy = null;
}

export function clearPoseOf({ deps, stored }: PositionState, car: string): void {
  deps.calibration.clearParkedPose(car);
  stored.copy = null;
}

export function clearPose(s: PositionState): void {
  if (s.run.car !== null) clearPoseOf(s, s.run.car);
  s.stored.isParked = false;
}

/** What the store holds for a car may have changed. */
export function readPosesAnew({ stored }: PositionState): void {
  stored.copy = null;
}

/** Shows the parked car on the map while it is silent. Returns whether that changed. */
export function updateParkedCar(s: PositionState, standsIn: boolean): boolean {
  const { stored, deps } = s;
  const car = carAnswers(s) || standsIn ? null : carOf(s);
  if (car !== null && stored.copy?.car !== car) {
    stored.copy = { car, pose: deps.calibration.parkedPose(car) };
  }
  const pose = car === null ? null : stored.copy!.pose;
  const parkedCar = isMoving(pose) ? null : pose;
  if (parkedCar === stored.parkedCar) return false;
  stored.parkedCar = parkedCar;
  return true;
}

export function isMoving(pose: Pick<NavPose, 'speedMps'> | null): boolean {
  return (pose?.speedMps ?? 0) > 0;
}

function inDegrees(angle: number): number {
  return Math.round(deg(angle));
}
