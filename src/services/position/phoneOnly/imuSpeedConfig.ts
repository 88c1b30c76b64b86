import { rad } from '../../../nav/geo/angle';

export const DEFAULT_IMU_SPEED_CONFIG = {
  /** "gyro" carries the up direction with the gyro; "platform" takes the phone's own gravity as it is. */
  vertical: 'gyro' as 'gyro' | 'platform',
  /** How slowly the up direction follows the measured one while driving. */
  levelTauS: 60,
  /** How slowly the up direction follows while standing, when nothing disturbs the measurement. */
  levelStopTauS: 1,
  /** Take the car's own acceleration and braking off the measurement too, not only its turning. */
  levelAlong: false,
  /** Of the means in turns and of the vibration. */
  windowS: 1,
  /** A turn fast enough to learn the phone's mount from. */
  turnRateRadS: 0.1,
  /** A curve fast enough to tell the speed. */
  curveRateRadS: 0.03,
  /** Error of the sideways acceleration in a curve: camber, wind, a wheel in a rut. */
  curveNoiseMS2: 1,
  /** More of it, as a share of the acceleration. */
  curveShare: 0,
  /** A phone put back with more tilt than this sits another way in its mount. */
  axisResetRad: rad(6),
  /** So much time in turns makes a mount known, if the turns agree. */
  axisMinTurnS: 4,
  /** Turns that agree this much make a mount known, 0 to 1. */
  axisMinAgreement: 0.5,
  /** After a stop a car pulls away forwards. The mount is learned from its acceleration for so long. */
  pullAwayS: 3,
  /** Pulling away tells the mount only with at least this mean acceleration. */
  pullAwayMinMS2: 0.5,
  /** Pulling away counts like so much time in turns; 0: not at all. */
  pullAwayTurnS: 2,
  /** Growth of the speed's variance, m²/s² per second. */
  qSpeed: 0.01,
  /** Growth of the accelerometer bias' variance, (m/s²)² per second. */
  qBias: 0.00001,
  initBiasSigmaMS2: 0.1,
  maxBiasMS2: 0.1,
  zuptSigmaMps: 0.05,
  /** A phone that lies quiet this long stands. */
  stopQuietS: 1,
  /** More vibration than this comes from the road. */
  stopVibrationMS2: 0.25,
  /** A steady push of this size over `stopEndWindowS` is a car pulling away, however smoothly. */
  stopEndAccelMS2: 0.2,
  stopEndWindowS: 0.25,
  /** The speed to expect of a car that has been moving for `priorAfterS`. */
  priorSpeedMps: 10,
  /** How well it is known after one second; 0 expects nothing. */
  priorSigmaMps: 0,
  priorAfterS: 10,
  /** After a stop the car may go either way until it is this fast: then it goes forwards. */
  reverseStartMps: 1,
  /** A car that has moved for this long after a stop goes forwards, however slow it is. */
  reverseWindowS: 5,
  /** Nobody reverses round a bend as fast as this. */
  reverseEndMps: 3,
};

export type ImuSpeedConfig = typeof DEFAULT_IMU_SPEED_CONFIG;
