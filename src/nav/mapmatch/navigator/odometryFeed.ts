import { IX } from '../ekf';
import type { OdometryCalibration, OdometryStep } from '../odometry';
import { flushOdometry, matchOdometry } from './mapMatching';
import { gyroNoise, type NavState } from './navState';
import type { Step } from './step';

/** Slower than this the car counts as stopped. */
const STOPPED_MPS = 0.2;

// Filled anew at each step, a hundred times a second.
const out: OdometryStep = {
  tUs: 0,
  dtS: 0,
  dsM: 0,
  dpsiRad: 0,
  dpsiWhiteVar: 0,
  stopped: false,
  yawUnknown: false,
  speedUnknown: false,
  speedSigmaMps: 0,
  source: 'relative',
  reverse: false,
};
const calibration: OdometryCalibration = { speedScaleRelSigma: 0, gyroBiasSigma: 0, gyroScaleSigma: 0 };

/** Adds a step to the map matcher's odometry, calibrated as well as the filter or an earlier one knows. */
export function gatherOdometry(s: NavState, step: Step, dtS: number): void {
  const { yawRate, standing } = step;
  out.tUs = step.tUs;
  out.dtS = dtS;
  out.reverse = (s.lastSpeed?.speedMps ?? 0) < 0;
  out.source = s.filter ? 'ekf' : 'relative';
  if (s.odometry.pendingSource !== null && s.odometry.pendingSource !== out.source) flushOdometry(s);

  const yawScale = s.filter ? moveByFilter(s, step, dtS) : moveByReadings(s, step, dtS);
  out.yawUnknown = yawRate === null && !standing;
  const noise = out.yawUnknown ? s.ekfConfig.handlingYawNoise : standing ? 0 : gyroNoise(s) * yawScale;
  out.dpsiWhiteVar = noise * noise * dtS;
  out.stopped = standing || out.dsM < STOPPED_MPS * dtS;
  out.speedUnknown = !step.speedKnown;
  out.speedSigmaMps = s.filter && !step.speedKnown ? Math.sqrt(s.filter.ekf.variance(IX.V)) : 0;
  for (const chunk of s.odometry.add(out, calibration)) matchOdometry(s, chunk);
}

/** Sets distance, turn and calibration, and gives the scale of the yaw rate. */
function moveByFilter(s: NavState, { yawRate, standing }: Step, dtS: number): number {
  const { ekf } = (s.config.mapMatchTwin.odometry && s.twin) || s.filter!;
  const yawScale = ekf.x[IX.KW];
  out.dsM = Math.max(0, out.reverse ? -ekf.speed : ekf.speed) * dtS;
  out.dpsiRad = standing || yawRate === null ? 0 : -yawScale * (yawRate - ekf.gyroBias) * dtS;
  calibration.speedScaleRelSigma = Math.sqrt(ekf.variance(IX.KS)) / ekf.x[IX.KS];
  calibration.gyroBiasSigma = Math.sqrt(ekf.variance(IX.BW)) * yawScale;
  calibration.gyroScaleSigma = Math.sqrt(ekf.variance(IX.KW));
  return yawScale;
}

/** The same from the bare readings, while there is no filter. */
function moveByReadings(s: NavState, { yawRate, standing, speedMps }: Step, dtS: number): number {
  const { initSpeedScaleSigma, initBiasSigma, initYawScaleSigma } = s.ekfConfig;
  const { speedScale } = s;
  const scale = speedScale?.ks ?? 1;
  const scaleSigma = speedScale?.ksVar === undefined ? initSpeedScaleSigma : Math.sqrt(speedScale.ksVar);
  const forwards = speedMps > 0 ? scale * speedMps + (speedScale?.so ?? 0) : 0;
  out.dsM = (out.reverse ? -scale * speedMps : forwards) * dtS;
  out.dpsiRad = standing || yawRate === null ? 0 : -(yawRate - s.track.bias) * dtS;
  calibration.speedScaleRelSigma = scaleSigma / scale;
  calibration.gyroBiasSigma = initBiasSigma;
  calibration.gyroScaleSigma = initYawScaleSigma;
  return 1;
}
