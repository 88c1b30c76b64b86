import { DEFAULT_WHEEL_YAW_CALIBRATION_CONFIG } from '../../../nav/mapmatch/wheelYawCalibrator';
import { UNKNOWN_CAR } from '../../../vehicle/link/linkSnapshot';
import { savePhone } from './phoneDrive';
import type { PositionState } from './state';
import { readPosesAnew, saveParkedPose } from './storedPoses';

const NOTE_SPEED_SCALE_CHANGE = 0.002;

export const STORAGE_NOTE = 'nav storage ';

/** Gives the new navigator what earlier drives taught of the car. */
export function takeCar(s: PositionState, car: string): void {
  const { deps, host, run } = s;
  run.car = car;
  noteStorage(s, car);
  const scale = deps.calibration.speedScale(car);
  if (scale && host.nav) {
    host.setSpeedScalePrior(scale.ks, scale.ksVar);
    deps.note(`nav speed scale ${scale.ks.toFixed(4)} from storage`);
  }
  seedWheelYaw(s);
}

/** More is known of the car that the navigator already follows: its VIN, as a rule. */
export function nameCar(s: PositionState, before: string, car: string): void {
  s.deps.calibration.moveCar(before, car);
  s.run.car = car;
  readPosesAnew(s);
  const news = car.startsWith(UNKNOWN_CAR) ? 'vehicle is of a known build' : "vehicle's VIN came";
  s.deps.note(`nav ${news}: what was kept for the unknown car is its now`);
}

/** With null: what is stored of the phone and by the driver. */
export function noteStorage({ deps }: PositionState, car: string | null): void {
  deps.note(STORAGE_NOTE + JSON.stringify(deps.calibration.snapshot(car)));
}

/** Everything that the next run of the app shall know. */
export function saveCalibration(s: PositionState): void {
  const { deps, host, run, learnt } = s;
  savePhone(s);
  const { nav } = host;
  if (!nav) return;
  saveParkedPose(s);
  const lag = nav.gnssLagEstimate;
  if (lag && deps.calibration.saveGnssLag(lag, deps.nowMs())) {
    deps.note(`nav gnss lag saved ${lag.lagS} s (${lag.windows} turn windows)`);
  }
  saveWheelYaw(s);
  const { params, gyroRest } = nav;
  if (gyroRest) deps.calibration.saveGyroRest(gyroRest, deps.nowMs());
  if (!params || run.car === null) return;
  const { ks, ksVar } = params;
  if (!deps.calibration.saveSpeedScale(run.car, ks, ksVar, deps.nowMs())) return;
  const { notedSpeedScale } = learnt;
  if (notedSpeedScale !== null && Math.abs(ks - notedSpeedScale) < NOTE_SPEED_SCALE_CHANGE) return;
  learnt.notedSpeedScale = ks;
  deps.note(`nav speed scale saved ${ks.toFixed(4)} ±${Math.sqrt(ksVar).toFixed(4)}`);
}

export function setWheelYaw(s: PositionState, on: boolean): void {
  const { deps, learnt } = s;
  if (on === learnt.wheelYaw) return;
  deps.note(`nav wheel yaw ${on ? 'on' : 'off'}`);
  if (!on) {
    noteWheelYaw(s);
    saveWheelYaw(s);
  }
  learnt.wheelYaw = on;
  applyWheelYaw(s);
}

/** An emulated car's wheels are exact: they neither need nor give a calibration. */
export function setExactWheels(s: PositionState, on: boolean): void {
  const { deps, learnt } = s;
  if (on === learnt.exactWheels) return;
  deps.note(`nav wheel yaw exact ${on ? 'on' : 'off'}`);
  if (on && learnt.wheelYaw) saveWheelYaw(s);
  learnt.exactWheels = on;
  if (learnt.wheelYaw) applyWheelYaw(s);
}

function applyWheelYaw(s: PositionState): void {
  s.host.setWheelYaw(s.learnt.wheelYaw, s.learnt.exactWheels);
  seedWheelYaw(s);
}

/** At the end of a drive: what the wheels have taught. */
export function noteWheelYaw({ deps, host }: PositionState): void {
  const { wheelYaw } = host;
  if (!wheelYaw || !(wheelYaw.learnedS > 0)) return;
  const learned = `track ${wheelYaw.trackM.toFixed(3)} m, learned from ${Math.round(wheelYaw.learnedS)} s`;
  deps.note(`nav wheel yaw: ${tyresText(wheelYaw)}, ${learned}`);
}

function seedWheelYaw({ deps, host, run, learnt }: PositionState): void {
  const stored = run.car === null || !learnt.wheelYaw ? null : deps.calibration.wheelYaw(run.car);
  if (!stored) return;
  const { trackM, trackSigmaM } = DEFAULT_WHEEL_YAW_CALIBRATION_CONFIG.prior;
  host.seedWheelYaw({ trackM, trackSigmaM, ...stored, learnedS: 0 }, taken => {
    if (taken) deps.note(`nav wheel yaw: ${tyresText(stored)} from storage`);
  });
}

function saveWheelYaw({ deps, host, run, learnt }: PositionState): void {
  const { wheelYaw } = host;
  if (!wheelYaw || learnt.exactWheels || run.car === null) return;
  if (!deps.calibration.saveWheelYaw(run.car, wheelYaw, deps.nowMs()) || learnt.wheelYawSaved) return;
  learnt.wheelYawSaved = true;
  deps.note(`nav wheel yaw: ${tyresText(wheelYaw)} saved`);
}

function tyresText({ tyre, tyreSigma }: { tyre: number; tyreSigma: number }): string {
  return `tyres ${(100 * tyre).toFixed(3)} % ±${(100 * tyreSigma).toFixed(3)}`;
}
