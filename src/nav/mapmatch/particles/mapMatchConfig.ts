import { rad } from '../../geo/angle';

/**
 * Settings of the map matcher. Angles are in radians, distances in metres; "share" is a share of the
 * particles or of their weight, "factor" a multiple of a weight.
 */
export const DEFAULT_MAP_MATCH = {
  // Starting the cloud
  /** Enough for every way on at a few junctions, at a few per cent of a phone's core. */
  particles: 500,
  /** Most particles while the car may be on any road of a neighbourhood. */
  maxParticles: 4000,
  /** Road per particle and direction at a start with unknown heading. */
  initSpacingM: 10,
  /** Beyond this circle there are more roads than particles. */
  unknownMaxRadiusM: 1000,
  /** Particles thrown anew into the search region at each resampling, until the car is found. */
  initReinjectShare: 0.05,
  /** Radius of a start, in sigmas of its position. */
  initSigmas: 3,
  initMinRadiusM: 20,
  /** Allowed between car and road at a start, beyond three sigmas of the heading. */
  initHeadingMarginRad: rad(10),
  seed: 1,

  // Particles off the roads
  offRoadShare: 0.05,
  /** At a start where the car was parked beside the roads. */
  parkedOffRoadShare: 0.6,
  /** Below this weight off the roads the cloud is resampled, lest the last such particle dies. */
  offRoadMinWeight: 0.00001,
  /** Least share kept on the roads. */
  onRoadShare: 0.1,
  /** How far a particle may be moved onto a road to keep that share. */
  onRoadProjectM: 15,
  onRoadProjectHeadingRad: rad(30),
  /** The same at speed, where a car off the roads is a car whose road was lost. */
  onRoadRecoverProjectM: 90,
  /** Heading noise, rad per √m. */
  offRoadHeadingNoise: 0.01,
  /** Logarithm of the factor by which each weighing disfavours being off the roads. */
  offRoadLogPenalty: -Math.LN2,
  /** The penalty grows from once at `freeMps` to `factor` times at `fullMps`: nobody drives 40 km/h in a yard. */
  offRoadSpeed: { freeMps: 20 / 3.6, fullMps: 40 / 3.6, factor: 12 },
  /** A free particle may join a road this near. */
  snapRadiusM: 5,
  /** A free particle may join a road that runs its way but for this. */
  snapHeadingRad: rad(20),
  /** A free particle joins such a road with this probability per chunk of odometry. */
  snapProbability: 0.02,

  // Motion
  /** Relative odometer error of each particle at a start. */
  dksSigma: 0.02,
  /** Added to it at each resampling. */
  dksJitter: 0.002,
  /** Its random walk, per √s; 0 is none. */
  dksWalk: 0,
  dksMax: 0.5,
  /** Noise of each step, relative to its length. */
  alongNoise: 0.03,
  /** While nobody knows the car's speed, each particle drives at its own, and after so many seconds at quite another. */
  ownSpeedS: 40,
  /** A turn of the car this large is a U-turn, within `uTurnWindowM`. */
  uTurnTurnRad: rad(135),
  /** The car makes a U-turn within this distance. */
  uTurnWindowM: 20,
  /** This share of the particles follows a U-turn over that distance. */
  uTurnShare: 0.2,

  // Choosing a way on at a junction: factors on the weight of an exit
  againstOnewayFactor: 0.02,
  restrictedFactor: 0.05,
  uTurnFactor: 0.01,
  privateFactor: 0.3,
  serviceFactor: 0.5,

  // Weighing by the shape of the road and the dead-reckoned pose
  evalIntervalM: 10,
  /** The car drives straight when it turned less than this over `straightWindowM`. */
  straightTurnRad: rad(8),
  /** Whether the car drives straight is seen over this distance. */
  straightWindowM: 10,
  /** On a long bend turns are compared at the latest after this distance. */
  maxCompareM: 20,
  /** How well a drawn road shows where cars really drive. */
  roadSigmaRad: rad(5),
  /** After a turn, this share of it may be missing. */
  turnShare: 0.1,
  /** In the midst of a turn, where drivers cut corners, this share of it may be missing. */
  curveShare: 0.3,
  /** The dead-reckoned pose also feeds on the matcher, so it is trusted less than it claims. */
  absHeadingInflation: 3,
  absHeadingScale: 0.3,
  /** 0 leaves its position out. */
  ekfPositionScale: 0.3,
  ekfPositionInflation: 2,
  ekfPositionFloorM: 10,

  // Weighing by fixes
  /** A car anywhere across its lanes fits its road equally. */
  laneHalfWidthM: 3,
  laneSigmaM: 2,
  /** Driven between two fixes that count: the errors of neighbouring fixes are alike. */
  fixSpacingM: 10,
  coarseInflation: 1,
  /** Probability that a Wi-Fi or cell fix is plainly wrong. */
  coarseOutlier: 0.15,
  coarseSpacingM: 25,
  /** A fix this many sigmas from every particle means that the car was lost. */
  lostSigmas: 5,

  // Clusters, output and tiles in memory
  /** Particles thrown beside the likely places at each resampling. */
  reinjectShare: 0.02,
  clusterRadiusM: 30,
  clusterHeadingRad: rad(45),
  maxClusters: 64,
  /** The car's road is known when one cluster weighs this much and is narrow. */
  trackingWeight: 0.9,
  /** The car's road is known only by a cluster no wider than this. */
  trackingSpreadM: 25,
  workingSetMarginM: 300,
  workingSetEveryM: 50,

  // A turn of the car that no road took
  /** Least such turn; 0 switches the check off. */
  lostTurnRad: rad(60),
  lostTurnMatchRad: rad(30),
  /** Lost when less than this share of the weight turned with the car. */
  lostTurnShare: 0.05,

  // Starting dead reckoning from the map, and judging an older pose by it: read by the navigator
  mapStartTrackingM: 100,
  mapStartHeadingSpreadRad: rad(10),
  mapStartDirectionShare: 0.5,
  mapStartSpreadM: 150,
  mapStartMinPosSigmaM: 10,
  mapStartMinHeadingSigmaRad: rad(3),
  /** Heading uncertainty per metre of spread: roads bend. */
  mapStartCurvatureRadPerM: rad(0.1),
  mapStartRoadWindowM: 15,
  mapStartRoadStraightRad: rad(5),
  agreeMarginM: 30,
  agreeMarginRad: rad(30),
};

export type MapMatchConfig = typeof DEFAULT_MAP_MATCH;
