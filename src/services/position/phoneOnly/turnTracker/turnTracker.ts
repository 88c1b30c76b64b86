import { wrap } from '../../../../nav/geo/angle';
import { cos, exp, sin, square } from '../../../../nav/geo/portableMath';
import { type MotionStep, StepReckoner } from '../motionStep';
import { isFar, openSecondFront, weighByFix } from './coarseFixes';
import {
  copyOf,
  type Hypothesis,
  type Ledger,
  type Place,
  position,
  type TrackerContext,
} from './hypothesis';
import { bestOf, prune, type Seed, seed } from './hypothesisSet';
import { checkHeading, propagate } from './roadMotion';
import { DEFAULT_TURN_TRACKER_CONFIG, type TurnTrackerConfig } from './trackerConfig';
import { TurnDetector } from './turnDetector';
import { snap } from './turnSnapping';

export interface TrackerEstimate {
  e: number;
  n: number;
  headingRad: number;
  /** Along the road. */
  sigmaM: number;
  hypotheses: number;
  /** Weight of the best hypothesis, 0 to 1. */
  share: number;
  /** Its road metres per measured metre. */
  k: number;
}

export interface HypothesisView extends Place {
  logW: number;
  /** Off the roads. */
  free: boolean;
  sigma: number;
  /** Road metres per measured metre. */
  k: number;
  overrun: number;
  ledger: Ledger;
}

/**
 * Follows the car on the roads without satellites and without a speedometer. It keeps every place where the car
 * may be, moves them all along the roads, and after each turn keeps those near a junction where one can turn
 * like that. In a street grid a few turns leave one place.
 */
export class TurnTracker {
  private readonly config: TurnTrackerConfig;
  private readonly reckoner: StepReckoner;
  private readonly turns: TurnDetector;
  private hyps: Hypothesis[] = [];
  /** Driven as measured. */
  private phoneM = 0;
  private wasStopped = false;
  private lastFixUs = Number.NEGATIVE_INFINITY;
  /** In a row. */
  private farFixes = 0;

  constructor(
    private readonly graph: TrackerContext['graph'],
    config: Partial<TurnTrackerConfig> = {},
  ) {
    this.config = { ...DEFAULT_TURN_TRACKER_CONFIG, ...config };
    this.reckoner = new StepReckoner(this.config);
    this.turns = new TurnDetector(this.config);
  }

  start(e: number, n: number, headingRad: number, posSigmaM: number, headingSigmaRad: number): void {
    const { initRadiusM: radiusM, scaleInit: k } = this.config;
    this.place({ e, n, headingRad, sigmaM: posSigmaM, headingSigmaRad, radiusM, k });
  }

  /** The car is seen somewhere: begins there with what the sensors have shown about themselves. */
  restart(e: number, n: number, headingRad: number, posSigmaM: number, headingSigmaRad: number): void {
    const radiusM = this.config.initRadiusM / 2;
    const k = bestOf(this.hyps)?.k ?? this.config.scaleInit;
    this.place({ e, n, headingRad, sigmaM: posSigmaM, headingSigmaRad, radiusM, k });
  }

  private place(from: Omit<Seed, 'pkk'>): void {
    this.hyps = seed(this.context, { ...from, pkk: square(this.config.scaleSigma) });
  }

  private get context(): TrackerContext {
    return { graph: this.graph, config: this.config, psi: this.reckoner.psi };
  }

  step(s: MotionStep): void {
    const { config, reckoner } = this;
    if (s.stopped && !this.wasStopped) {
      for (const h of this.hyps) h.pkk = Math.max(h.pkk, square(config.scaleStopSigma));
    }
    this.wasStopped = s.stopped;
    const { rate, speedMps, isKnown, isAssumed } = reckoner.add(s);
    if (isAssumed) {
      for (const h of this.hyps) h.pss = square(Math.sqrt(h.pss) + config.unknownSigmaMps * s.dtS);
    }
    const distanceM = speedMps * s.dtS;
    this.phoneM += distanceM;

    const { context } = this;
    const motion = { rate, psi: reckoner.psi, phoneM: this.phoneM };
    const turn = this.turns.detect(s, motion, () => this.hyps.map(copyOf));
    if (turn && Math.abs(wrap(reckoner.psi - turn.startPsi)) >= config.turnMinRad) {
      const snapped = snap(context, this.hyps, turn, this.phoneM);
      this.hyps = prune(snapped.length > 0 ? snapped : this.reseeded(0), config);
    }

    const forks: Hypothesis[] = [];
    for (const h of this.hyps) propagate(context, h, { distanceM, dtS: s.dtS, isKnown }, forks);
    this.hyps.push(...forks);
    if (!this.turns.turning) {
      const joined: Hypothesis[] = [];
      for (const h of this.hyps) checkHeading(context, h, joined);
      this.hyps.push(...joined);
    }
    this.hyps = prune(this.hyps, config);
    if (this.isStuck()) this.hyps = this.reseeded(bestOf(this.hyps)!.overrunM);
  }

  /** Every hypothesis has driven far past the end of its road. */
  private isStuck(): boolean {
    const { overrunMinM, overrunDeadSigmas } = this.config;
    if (this.hyps.length === 0 || this.turns.turning) return false;
    return this.hyps.every(
      ({ edge, overrunM, pss }) =>
        edge && overrunM >= Math.max(overrunMinM, overrunDeadSigmas * Math.sqrt(pss)),
    );
  }

  /** A new start around the best hypothesis, moved on by some metres. */
  private reseeded(onM: number): Hypothesis[] {
    const best = bestOf(this.hyps);
    if (!best) return [];
    const { psi } = this.reckoner;
    const { e, n } = position(best, psi);
    const headingRad = psi + best.theta;
    return seed(this.context, {
      e: e + onM * sin(headingRad),
      n: n + onM * cos(headingRad),
      headingRad,
      sigmaM: Math.sqrt(best.pss),
      headingSigmaRad: 0,
      radiusM: this.config.reseedRadiusM,
      k: best.k,
      pkk: Math.max(best.pkk, square(this.config.scaleSigma / 2)),
    });
  }

  /** A Wi-Fi or cell fix. Such fixes come in bunches that repeat one measurement, so most are left out. */
  fix(tUs: number, e: number, n: number, accM: number): void {
    const { config, context } = this;
    const isDue = tUs - this.lastFixUs >= config.fixSpacingS * 1e6;
    if (accM > config.fixMaxAccM || !isDue || this.hyps.length === 0) return;
    this.lastFixUs = tUs;
    const fix = { e, n, accM };
    weighByFix(context, this.hyps, fix);
    if (config.relocFixes <= 0 || accM > config.relocMaxAccM) return;
    this.farFixes = isFar(context, this.hyps, fix) ? this.farFixes + 1 : 0;
    if (this.farFixes < config.relocFixes) return;
    this.farFixes = 0;
    this.hyps = openSecondFront(context, this.hyps, fix);
  }

  estimate(): TrackerEstimate | null {
    const best = bestOf(this.hyps);
    if (!best) return null;
    const { e, n, heading } = position(best, this.reckoner.psi);
    const total = this.hyps.reduce((sum, { logW }) => sum + exp(logW), 0);
    return {
      e,
      n,
      headingRad: heading,
      sigmaM: Math.sqrt(best.pss),
      hypotheses: this.hyps.length,
      share: exp(best.logW) / total,
      k: best.k,
    };
  }

  hypotheses(): HypothesisView[] {
    return this.hyps.map(h => ({
      ...position(h, this.reckoner.psi),
      logW: h.logW,
      free: h.edge === null,
      sigma: Math.sqrt(h.pss),
      k: h.k,
      overrun: h.overrunM,
      ledger: h.ledger,
    }));
  }
}
