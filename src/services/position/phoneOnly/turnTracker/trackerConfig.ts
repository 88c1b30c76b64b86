import { rad } from '../../../../nav/geo/angle';
import { log } from '../../../../nav/geo/portableMath';

export const DEFAULT_TURN_TRACKER_CONFIG = {
  maxHypotheses: 400,
  /** Log weight below the best at which a hypothesis is given up. */
  pruneLog: 14,
  /** Hypotheses this near each other on one road are one; off the roads twice this. */
  mergeM: 8,

  /** Where to look for roads around a given start, around a new one, and around a lost car. */
  initRadiusM: 60,
  reseedRadiusM: 60,
  /** A road may lead this much beside the given heading, and twice its sigma more. */
  initHeadingRad: rad(40),

  /** Road metres per measured metre: the sensors read low. */
  scaleInit: 1.1,
  scaleSigma: 0.25,
  /** Random walk of the scale, per √s. */
  scaleWalk: 0.01,
  /** Every stop sets the estimated speed anew, and with it its error. */
  scaleStopSigma: 0.1,
  scaleMin: 0.6,
  scaleMax: 2,
  /** Growth of the variance along the road, m² per measured metre; ten times that without a speed. */
  alongNoise: 0.5,
  /** After `unknownHoldS` without a speed this one is assumed, with the position's sigma growing so fast. */
  unknownSpeedMps: 5,
  unknownSigmaMps: 3,
  unknownHoldS: 3,
  biasTauS: 5,

  headingSigmaRad: rad(18),
  /** The road's heading is compared with the gyro's so often. */
  headingEveryM: 5,
  /** Over this way the errors of the road's heading are one and the same error. */
  headingCorrM: 20,
  /** Share of the difference to the road that the heading takes over: on straight roads, and after a turn. */
  thetaFollow: 0.05,
  thetaSnapFollow: 0.5,

  /** A turn begins with so much heading away from the steady one. */
  turnStartRad: rad(12),
  /** A turn ends after `turnSteadyS` below this rate in rad/s, or after so long a time or way. */
  turnSteadyRateRad: rad(4),
  turnSteadyS: 1,
  turnMaxS: 15,
  turnMaxM: 150,
  /** The smallest turn that tells a junction. An exit that turns less goes straight on. */
  turnMinRad: rad(35),
  /** Where nothing goes straight on, a road that bends less than this is followed at this log weight. */
  bendMaxRad: rad(75),
  bendLog: log(0.3),
  turnSigmaRad: rad(20),
  /** Sigma along the road after a turn was found on the map. */
  snapSigmaM: 15,
  /** How far around the expected place to look for the junction. */
  searchSigmas: 3,
  searchSlackM: 25,

  /** Cost of driving past the end of a road, per overrun² and variance. */
  overrunWeight: 0.5,
  /** An overrun of so many sigmas, and so many metres, is a dead end. */
  overrunDeadSigmas: 3,
  overrunMinM: 40,
  againstOnewayLog: log(0.05),

  /** Wi-Fi and cell fixes are worse than they say. */
  fixInflation: 1.5,
  fixFloorM: 30,
  /** Share of them that is plain wrong. */
  fixOutlier: 0.2,
  fixSpacingS: 5,
  fixMaxAccM: 400,
  /** Better ones also move the car along its road, unless they lie too many sigmas beside it. */
  fixAlongMaxAccM: 200,
  fixAlongAcrossSigmas: 3,
  fixAlongSigmaScale: 1,
  /** So many far fixes in a row open a second front around them; 0: never. */
  relocFixes: 3,
  relocMaxAccM: 100,
  relocMinM: 80,
  relocSigmas: 3,
  relocHeadingRad: rad(45),
  relocLog: log(0.3),

  /** The car may be off the roads: in a yard, or on a road that the map lacks. */
  freeSeedLog: log(0.1),
  /** That costs half of the weight every 100 m. */
  freeLogPerM: log(0.5) / 100,
  rejoinEveryM: 20,
  /** Roads to join are searched within this and twice the sigma. */
  rejoinRadiusM: 20,
  /** Roads to join are never searched farther off: a car lost for long would search whole towns every few seconds. */
  rejoinReachM: 250,
  rejoinHeadingRad: rad(25),
  rejoinLog: log(0.5),
};

export type TurnTrackerConfig = typeof DEFAULT_TURN_TRACKER_CONFIG;
