import { rad, wrap } from '../../../nav/geo/angle';
import { exp, hypot, square } from '../../../nav/geo/portableMath';
import { cellsAlong, type PlacesAlong, type RouteLine } from './flatRouteLine';
import { type MotionStep, StepReckoner } from './motionStep';
import { type CellFactor, RouteGrid } from './routeGrid';

export const DEFAULT_ROUTE_FOLLOWER_CONFIG = {
  cellM: 5,
  /** Route metres per measured metre. */
  scales: [0.7, 0.8, 0.9, 1, 1.1, 1.2, 1.3, 1.45, 1.6, 1.8, 2.1, 2.5, 3] as readonly number[],
  scaleMean: 1.15,
  scaleSigma: 0.25,
  /** Spread of the motion: per metre, and per second in m/s. */
  moveShare: 0.1,
  moveFloorMps: 0.3,
  /** Share per second drawn back to the expected scales: the sensors' error changes while driving. */
  scaleJumpPerS: 0.002,
  matchEveryS: 1,
  /** After `unknownHoldS` without a speed this one is assumed. */
  unknownSpeedMps: 5,
  unknownHoldS: 2,
  biasTauS: 10,
  /** Wi-Fi and cell fixes are worse than they say. */
  fixFloorM: 30,
  fixInflation: 1.5,
  /** Share of them that is plain wrong. */
  fixOutlier: 0.2,
  fixMaxAccM: 5000,
  fixSpacingS: 5,
  /** Share per second spread over `leakM`: there are errors that nobody thought of. */
  leakPerS: 0.02,
  leakM: 150,
  /** The car's and the route's change of heading are compared over so much of the route. */
  turnWindowM: 80,
  turnSigmaRad: rad(25),
  /** What a cell that does not fit the turn keeps of its weight. */
  turnFloor: 0.2,
  turnSeenRad: rad(40),
  /** A turn that fits worse than this where the car should be is looked for elsewhere. */
  relocateFit: 0.5,
  /** A turn is taken for one elsewhere only where it fits this well. */
  relocateMinLike: 0.8,
  /** How far to look: behind, ahead at least, and ahead as a share of the way since the last sure place. */
  relocateBackM: 300,
  relocateAheadMinM: 1000,
  relocateAheadShare: 2,
  /** Nearer places are likelier: by a factor e per this share of the way looked ahead. */
  relocateNearShare: 0.5,
  /** Share of what was believed before that stays. */
  relocateKeep: 0.1,
  relocateScaleSigma: 0.3,
  /** A fix that fits worse than this, and lies farther off than that, moves the car along the route. */
  fixRelocateFit: 0.05,
  fixRelocateMinM: 500,
};

export type RouteFollowerConfig = typeof DEFAULT_ROUTE_FOLLOWER_CONFIG;

const FIX_RELOCATE_LIKE = 0.5;
const LEAST_START_SIGMA_M = 15;
/** Of a wrong fix nothing more is known than that it lies about three sigmas away. */
const OUTLIER_LIKE = exp(-4.5);
const SHARE_WITHIN_M = 30;

export interface RouteEstimate {
  e: number;
  n: number;
  headingRad: number;
  alongM: number;
  sigmaM: number;
  /** Probability that the car is within 30 m of the estimate. */
  share: number;
  /** Route metres per measured metre. */
  scale: number;
}

/** Where the car was thought to be when a turn began. */
interface BeforeTurn {
  e: number;
  n: number;
  alongM: number;
}

interface TurnUnderWay {
  /** The greatest change of heading so far, and how far the car had driven then. */
  maxTurned: number;
  peakPhoneM: number;
  fit: number;
  before: BeforeTurn;
}

/** A turn that the car has made. */
export interface RouteTurn {
  tUs: number;
  /** Positive to the right. */
  turnedRad: number;
  /** How well it fitted the route where the car was thought to be, 0 to 1. */
  fit: number;
  before: BeforeTurn;
  /** The turn fitted only elsewhere, so the car was moved there. */
  jumpedM?: number;
}

/** A fix that moved the car along the route. */
export interface FixJump {
  tUs: number;
  accM: number;
  fromM: number;
  toM: number;
}

/** The heading after so many measured metres. */
interface TrailPoint {
  d: number;
  psi: number;
  valid: boolean;
}

/**
 * Knows how far along its route the car is, without satellites and without a speedometer. The measured way
 * alone would drift off; the route's bends, found again in the car's turns, hold it.
 */
export class RouteFollower {
  private readonly config: RouteFollowerConfig;
  private readonly places: PlacesAlong;
  private readonly grid: RouteGrid;
  /** Cells between the ends of the window in which turns are compared, by scale. */
  private readonly lags: readonly number[];
  private reckoner: StepReckoner;
  private nowUs = 0;
  /** Driven as measured. */
  private phoneM = 0;
  /** Motion that the grid has not made yet. */
  private pending = { m: 0, noiseM: 0, s: 0 };
  private sinceMatchS = 0;
  private trail: TrailPoint[] = [];
  private turn: TurnUnderWay | null = null;
  /** The last place on the route that was sure. */
  private anchor: { alongM: number; phoneM: number };
  private turns: RouteTurn[] = [];
  private fixJumps: FixJump[] = [];
  private lastFixUs = Number.NEGATIVE_INFINITY;

  constructor(
    route: RouteLine,
    config: Partial<RouteFollowerConfig> = {},
    alongM = 0,
    sigmaM = LEAST_START_SIGMA_M,
  ) {
    this.config = { ...DEFAULT_ROUTE_FOLLOWER_CONFIG, ...config };
    const { cellM, scales, scaleMean, scaleSigma, turnWindowM } = this.config;
    this.places = cellsAlong(route, cellM);
    const prior = scales.map(scale => exp(-0.5 * square((scale - scaleMean) / scaleSigma)));
    const total = prior.reduce((sum, share) => sum + share, 0);
    this.grid = new RouteGrid(
      this.places.e.length,
      scales,
      prior.map(share => share / total),
    );
    this.grid.start(alongM / cellM, sigmaM / cellM);
    this.lags = scales.map(scale => Math.round((scale * turnWindowM) / cellM));
    this.reckoner = new StepReckoner(this.config);
    this.anchor = { alongM, phoneM: 0 };
  }

  step(s: MotionStep): void {
    const { config, pending, trail } = this;
    this.nowUs = s.tUs;
    const { speedMps, isKnown } = this.reckoner.add(s);
    if (!(speedMps > 0)) return;
    const movedM = speedMps * s.dtS;
    pending.m += movedM;
    pending.noiseM += (isKnown ? 1 : 3) * (config.moveShare * movedM + config.moveFloorMps * s.dtS);
    pending.s += s.dtS;
    this.phoneM += movedM;
    trail.push({ d: this.phoneM, psi: this.reckoner.psi, valid: s.valid });
    while (trail.length > 2 && trail[1].d < this.phoneM - 2 * config.turnWindowM) trail.shift();
    this.sinceMatchS += s.dtS;
    if (this.sinceMatchS < config.matchEveryS) return;
    this.sinceMatchS = 0;
    this.flush();
    this.matchTurn();
  }

  private flush(): void {
    const { pending, grid, config } = this;
    const { cellM, scaleJumpPerS, leakPerS, leakM } = config;
    if (!(pending.m > 0)) return;
    grid.move(pending.m / cellM, pending.noiseM / cellM);
    if (scaleJumpPerS > 0) grid.mixScales(scaleJumpPerS * pending.s);
    if (leakPerS > 0) grid.leak(Math.min(1, leakPerS * pending.s), Math.max(1, Math.round(leakM / cellM)));
    this.pending = { m: 0, noiseM: 0, s: 0 };
  }

  /** Weighs the route's places by how well their bends agree with what the gyro felt. */
  private matchTurn(): void {
    const turned = this.turnedInWindow();
    if (turned === null) {
      this.turn = null;
      return;
    }
    const { turnSeenRad, turnFloor } = this.config;
    if (Math.abs(turned) >= turnSeenRad) {
      this.turn ??= { maxTurned: turned, peakPhoneM: this.phoneM, fit: 0, before: this.bestPlace() };
    }
    const { lags, places } = this;
    const straightLike = this.turnLike(turned, 0, 0); // most of a route is straight
    const fit = this.grid.weigh((cell, scale) => {
      const from = Math.max(0, cell - lags[scale]);
      const isStraight = places.headingRad[from] === places.headingRad[cell];
      const like = isStraight ? straightLike : this.turnLike(turned, from, cell);
      return turnFloor + (1 - turnFloor) * like;
    });
    const { turn } = this;
    if (!turn) return;
    if (Math.abs(turned) > Math.abs(turn.maxTurned)) {
      turn.maxTurned = turned;
      turn.peakPhoneM = this.phoneM;
    }
    if (Math.abs(turned) >= turnSeenRad) turn.fit = Math.max(turn.fit, fit);
    else this.endTurn(turn);
  }

  /** The gyro's change of heading over the window; null while it is not known all along. */
  private turnedInWindow(): number | null {
    const { trail } = this;
    const fromM = this.phoneM - this.config.turnWindowM;
    const i = trail.findIndex(({ d }) => d >= fromM);
    if (i < 1) return null;
    for (let k = i - 1; k < trail.length; k++) if (!trail[k].valid) return null;
    const [a, b] = [trail[i - 1], trail[i]];
    const share = b.d > a.d ? (fromM - a.d) / (b.d - a.d) : 0;
    return this.reckoner.psi - (a.psi + share * (b.psi - a.psi));
  }

  /** How well a turn agrees with the route's change of heading between two cells, 0 to 1. */
  private turnLike(turned: number, from: number, to: number): number {
    const { headingRad } = this.places;
    const off = wrap(turned - (headingRad[to] - headingRad[from]));
    return exp(-0.5 * square(off / this.config.turnSigmaRad));
  }

  private endTurn({ maxTurned, peakPhoneM, fit, before }: TurnUnderWay): void {
    const { relocateFit } = this.config;
    const jumpedM = fit < relocateFit ? this.relocateByTurn(maxTurned, this.phoneM - peakPhoneM) : null;
    const turn = { tUs: this.nowUs, turnedRad: maxTurned, fit, before };
    this.turns.push(jumpedM === null ? turn : { ...turn, jumpedM });
    if (fit >= relocateFit) this.anchor = { alongM: this.bestPlace().alongM, phoneM: this.phoneM };
    this.turn = null;
  }

  /** Looks for the place where the route turns like the car did `sinceM` measured metres ago. */
  private relocateByTurn(turned: number, sinceM: number): number | null {
    const { scales, cellM, relocateBackM, relocateMinLike } = this.config;
    return this.relocateBy(relocateBackM, relocateMinLike, (cell, scale) => {
      const peak = Math.round(cell - (scales[scale] * sinceM) / cellM);
      const from = peak - this.lags[scale];
      return from < 0 || peak >= this.grid.cells ? 0 : this.turnLike(turned, from, peak);
    });
  }

  /**
   * Moves the car to where `like` holds, rather nearby and where the way since the last sure place makes sense.
   * Gives the new distance along the route; null when `like` never reaches `minLike`.
   */
  private relocateBy(backM: number, minLike: number, like: CellFactor): number | null {
    const { config, grid, anchor } = this;
    const { cellM, scales } = config;
    const { cell: here } = grid.best();
    const sinceM = Math.max(1, this.phoneM - anchor.phoneM);
    const aheadM = Math.max(config.relocateAheadMinM, config.relocateAheadShare * sinceM);
    const low = Math.max(0, here - Math.round(Math.min(backM, aheadM) / cellM));
    const high = Math.min(grid.cells - 1, here + Math.round(aheadM / cellM));
    const likes = scales.map((_, s) =>
      Float64Array.from({ length: high - low + 1 }, (_, i) => like(low + i, s)),
    );
    if (!likes.some(row => row.some(value => value >= minLike))) return null;
    const moved = grid.relocate(config.relocateKeep, [low, high], (cell, s) => {
      const value = likes[s][cell - low];
      if (!(value > 0)) return 0;
      const implied = (cell * cellM - anchor.alongM) / sinceM;
      const near = exp((-Math.abs(cell - here) * cellM) / (config.relocateNearShare * aheadM));
      return value * near * exp(-0.5 * square((scales[s] - implied) / config.relocateScaleSigma));
    });
    if (!moved) return null;
    this.anchor = { alongM: this.bestPlace().alongM, phoneM: this.phoneM };
    return this.anchor.alongM;
  }

  /** A Wi-Fi or cell fix in the frame of the route. */
  fix(tUs: number, e: number, n: number, accM: number): void {
    const { config, grid, places } = this;
    if (accM > config.fixMaxAccM || tUs - this.lastFixUs < config.fixSpacingS * 1e6) return;
    this.lastFixUs = tUs;
    this.flush();
    const sigmaM = Math.max(config.fixFloorM, accM * config.fixInflation);
    const like = (cell: number) =>
      exp((-0.5 * (square(places.e[cell] - e) + square(places.n[cell] - n))) / square(sigmaM));
    const here = this.bestPlace();
    const isFar = hypot(here.e - e, here.n - n) > Math.max(config.fixRelocateMinM, 2 * sigmaM);
    if (isFar && grid.mean(like) < config.fixRelocateFit) {
      const toM = this.relocateBy(Number.POSITIVE_INFINITY, FIX_RELOCATE_LIKE, like);
      if (toM !== null) {
        this.fixJumps.push({ tUs, accM, fromM: here.alongM, toM });
        return;
      }
    }
    grid.weigh(cell => (1 - config.fixOutlier) * like(cell) + config.fixOutlier * OUTLIER_LIKE);
  }

  private bestPlace(): BeforeTurn {
    const { cell } = this.grid.best();
    const { e, n } = this.places;
    return { e: e[cell], n: n[cell], alongM: cell * this.config.cellM };
  }

  estimate(): RouteEstimate {
    this.flush();
    const { grid, config } = this;
    const { cell, scale } = grid.best();
    // What leaked over the route's ends is gone, so the moments have to be means of what is left.
    const mean = grid.mean(i => i);
    const variance = grid.mean(i => square(i - mean));
    const near = Math.round(SHARE_WITHIN_M / config.cellM);
    return {
      ...this.bestPlace(),
      headingRad: this.places.headingRad[cell],
      sigmaM: Math.sqrt(variance) * config.cellM,
      share: grid.mean(i => (Math.abs(i - cell) <= near ? 1 : 0)),
      scale: config.scales[scale],
    };
  }

  /** The turns that ended since the last call. */
  takeTurns(): RouteTurn[] {
    const taken = this.turns;
    this.turns = [];
    return taken;
  }

  /** The jumps that fixes caused since the last call. */
  takeFixJumps(): FixJump[] {
    const taken = this.fixJumps;
    this.fixJumps = [];
    return taken;
  }

  /** A follower of another route with all that this one has learnt; `alongM` is where the car is on it. */
  carryOn(route: RouteLine, alongM: number): RouteFollower {
    const { scale, sigmaM, alongM: oldAlongM } = this.estimate();
    const config = { ...this.config, scaleMean: scale };
    const next = new RouteFollower(route, config, alongM, Math.max(LEAST_START_SIGMA_M, sigmaM));
    const shiftM = oldAlongM - alongM;
    const { turn, anchor } = this;
    next.reckoner = this.reckoner.copy(next.config);
    next.nowUs = this.nowUs;
    next.phoneM = this.phoneM;
    next.sinceMatchS = this.sinceMatchS;
    next.trail = [...this.trail];
    next.turn = turn && { ...turn, before: { ...turn.before, alongM: turn.before.alongM - shiftM } };
    next.anchor = { alongM: anchor.alongM - shiftM, phoneM: anchor.phoneM };
    next.turns = [...this.turns];
    next.fixJumps = [...this.fixJumps];
    next.lastFixUs = this.lastFixUs;
    return next;
  }
}
