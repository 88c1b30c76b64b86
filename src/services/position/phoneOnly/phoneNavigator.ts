import { rad, wrap } from '../../../nav/geo/angle';
import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { clamp, hypot } from '../../../nav/geo/portableMath';
import type { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import type { NavFix } from '../../../nav/mapmatch/inputs';
import { isSatelliteFix } from '../../../nav/mapmatch/integrity/satellite';
import type { NavPose } from '../../../nav/mapmatch/navigator/navRecords';
import { lineThrough, type NearestOnLine, nearestOnLine, type Point, type RouteLine } from './flatRouteLine';
import type { ImuSpeedConfig } from './imuSpeedConfig';
import { ImuSpeedEstimator } from './imuSpeedEstimator';
import { alternatives, uncertaintyM } from './likelyPlaces';
import type { MotionStep } from './motionStep';
import type { PhoneMount } from './phoneMount';
import { type RouteEstimate, RouteFollower, type RouteFollowerConfig } from './routeFollower';
import { splice } from './spliceRoute';
import { StepBuilder } from './stepBuilder';
import type { TurnTrackerConfig } from './turnTracker/trackerConfig';
import { TurnTracker } from './turnTracker/turnTracker';

export const DEFAULT_PHONE_NAVIGATOR_CONFIG = {
  /** A car under way drives somewhere about 40 km/h, which keeps the estimated speed from running off. */
  speed: { priorSigmaMps: 5, priorSpeedMps: 12 } as Partial<ImuSpeedConfig>,
  tracker: {} as Partial<TurnTrackerConfig>,
  follower: {} as Partial<RouteFollowerConfig>,
  stepS: 0.1,
  /** A phone that shakes this much is in a moving car, m/s². */
  movingVibMS2: 0.4,
  /** Satellite fixes that may place the car: this good, this often, and with a course from this speed on. */
  anchorAccM: 20,
  anchorEveryS: 2,
  anchorCourseMinMps: 3,
  maxAccuracyM: 1000,
  /** Other places to show: this far apart, with at least this share of the weight. */
  alternativeApartM: 60,
  alternativeMinShare: 0.05,
  /** How near a route has to be to be followed; a new one may be farther off. */
  routeJoinM: 30,
  routeNewJoinM: 100,
  /** A new route that begins this near the old one continues it. */
  routeSpliceM: 300,
  /** So much of a route that is continued is kept behind the car. */
  routeSpliceBackM: 300,
  /** A car that left the route is back on it after so long beside it, heading its way. */
  routeRejoinS: 5,
  routeRejoinHeadingRad: rad(45),
  /** A turn that fits the route this well tells the tracker, too, where the car is. */
  routeAnchorFit: 0.6,
};

export type PhoneNavigatorConfig = typeof DEFAULT_PHONE_NAVIGATOR_CONFIG;

const FRAME_REACH_M = 20_000;
const LEAST_ACCURACY_M = 10;
const LEAST_ANCHOR_SIGMA_M = 5;
const LEAST_COURSE_SIGMA_RAD = rad(5);
const NO_COURSE_SIGMA_RAD = rad(30);
const FOLLOWER_HEADING_SIGMA_RAD = rad(20);
const LEAST_FOLLOWER_SIGMA_M = 15;
const MOST_RESTART_SIGMA_M = 200;

export type PhonePose = Pick<NavPose, 'lat' | 'lon' | 'headingRad' | 'posSigmaM' | 'headingSigmaRad'>;

export interface PhoneEstimate extends LatLon {
  tUs: number;
  headingRad: number;
  accuracyM: number;
  speedMps?: number;
  stopped: boolean;
  /** Other places where the car may be, heaviest first. */
  alternatives: (LatLon & { weight: number })[];
}

/** A route with its line in the frame asked for last. */
class RouteInFrame {
  private line: RouteLine | null = null;
  private frame: LocalFrame | null = null;

  constructor(private readonly points: readonly LatLon[]) {}

  pointsIn(frame: LocalFrame): Point[] {
    return this.points.map(point => frame.toEnu(point));
  }

  lineIn(frame: LocalFrame): RouteLine {
    if (!this.line || this.frame !== frame) this.line = lineThrough(this.pointsIn(frame));
    this.frame = frame;
    return this.line;
  }
}

/** The roads under a running engine, and what follows the car on them. */
interface Tracking {
  frame: LocalFrame;
  tracker: TurnTracker;
}

/**
 * Carries the car's position on from the phone alone: its motion sensors, a trusted fix now and then, the roads,
 * and the active route. It is for drives in which the car tells nothing.
 *
 * Where the road graph cannot be read its error comes out of the call, and the engine is of no more use.
 */
export class PhoneNavigator {
  private readonly config: PhoneNavigatorConfig;
  private readonly speed: ImuSpeedEstimator;
  private readonly steps: StepBuilder;
  private tracking: Tracking | null = null;
  private route: RouteInFrame | null = null;
  /** Knows the place on the route while the car follows it, and then speaks for the engine. */
  private follower: RouteFollower | null = null;

  private nowUs = 0;
  private lastSpeedMps: number | undefined;
  private stopped = false;
  private stillS = 0;
  private sinceStartM = 0;
  private lastAnchorUs = Number.NEGATIVE_INFINITY;
  /** Beside the route without following it. */
  private onRouteS = 0;
  private notes: string[] = [];

  /** `mount`: as learnt in an earlier drive with the same car. */
  constructor(
    private readonly graph: TiledRoadGraph,
    config: Partial<PhoneNavigatorConfig> = {},
    mount: PhoneMount | null = null,
  ) {
    this.config = { ...DEFAULT_PHONE_NAVIGATOR_CONFIG, ...config };
    this.speed = new ImuSpeedEstimator(this.config.speed, {}, mount);
    this.steps = new StepBuilder(this.speed, this.config);
  }

  /** Knows where the car is. */
  get started(): boolean {
    return this.tracking !== null;
  }

  /** How the phone sits in its mount, once that is known. */
  get mount(): PhoneMount | null {
    return this.speed.mount;
  }

  get distanceSinceStartM(): number {
    return this.sinceStartM;
  }

  get stillForS(): number {
    return this.stillS;
  }

  get routeState(): 'none' | 'off' | 'following' {
    if (!this.route) return 'none';
    return this.follower ? 'following' : 'off';
  }

  /** What happened since the last call, for the trip log. */
  takeNotes(): string[] {
    const taken = this.notes;
    this.notes = [];
    return taken;
  }

  /** A motion sample, in order of time. */
  onImu(sample: ImuSample): void {
    this.nowUs = sample.tUs;
    const s = this.steps.add(sample);
    if (!s) return;
    const wasStill = this.stillS > 0;
    this.stopped = s.stopped;
    this.stillS = s.stopped ? this.stillS + s.dtS : 0;
    this.lastSpeedMps = s.speedMps;
    if (!s.stopped) this.sinceStartM += Math.max(0, s.speedMps ?? 0) * s.dtS;
    this.tracking?.tracker.step(s);
    if (this.follower) this.followStep(this.follower, s, wasStill);
    else this.watchRejoin(s.dtS);
  }

  /** `trusted`: the navigator believes the satellites. Wi-Fi and cell fixes are taken as they are. */
  onFix(fix: NavFix, trusted: boolean): void {
    if (!isSatelliteFix(fix)) this.weighFix(fix);
    else if (trusted) this.anchorAt(fix);
  }

  start(pose: PhonePose): void {
    const frame = new LocalFrame(pose);
    this.graph.setFrame(frame);
    const tracker = new TurnTracker(this.graph, this.config.tracker);
    tracker.start(0, 0, pose.headingRad, pose.posSigmaM, pose.headingSigmaRad);
    this.tracking = { frame, tracker };
    this.begin({ e: 0, n: 0, headingRad: pose.headingRad, sigmaM: pose.posSigmaM });
  }

  /** Moves a running engine to where the car is seen; another one starts there. */
  place(pose: PhonePose): void {
    const { tracking } = this;
    const [e, n] = tracking?.frame.toEnu(pose) ?? [0, 0];
    if (!tracking || hypot(e, n) > FRAME_REACH_M) {
      this.start(pose);
      return;
    }
    tracking.tracker.restart(e, n, pose.headingRad, pose.posSigmaM, pose.headingSigmaRad);
    this.begin({ e, n, headingRad: pose.headingRad, sigmaM: pose.posSigmaM });
  }

  private begin(car: CarInFrame): void {
    this.sinceStartM = 0;
    this.joinRoute(car, this.config.routeJoinM + car.sigmaM);
  }

  private anchorAt({ tUs, lat, lon, hAccM, speedMps, courseRad, courseAccRad }: NavFix): void {
    const { anchorAccM, anchorEveryS, anchorCourseMinMps } = this.config;
    if (hAccM > anchorAccM || tUs - this.lastAnchorUs < anchorEveryS * 1e6) return;
    const course = speedMps! >= anchorCourseMinMps ? courseRad : undefined;
    const headingRad = course ?? this.estimate()?.headingRad;
    if (headingRad === undefined) return;
    this.lastAnchorUs = tUs;
    this.place({
      lat,
      lon,
      headingRad,
      posSigmaM: Math.max(LEAST_ANCHOR_SIGMA_M, hAccM),
      headingSigmaRad:
        course === undefined ? NO_COURSE_SIGMA_RAD : Math.max(LEAST_COURSE_SIGMA_RAD, courseAccRad ?? 0),
    });
  }

  private weighFix(fix: NavFix): void {
    if (!this.tracking) return;
    const { frame, tracker } = this.tracking;
    const [e, n] = frame.toEnu(fix);
    tracker.fix(fix.tUs, e, n, fix.hAccM);
    if (!this.follower) return;
    this.follower.fix(fix.tUs, e, n, fix.hAccM);
    const jumps = this.follower.takeFixJumps();
    for (const { accM, fromM, toM } of jumps) {
      this.notes.push(`a ±${Math.round(accM)} m fix put the car ${jump(fromM, toM)} along it`);
    }
    if (jumps.length > 0) this.restartFromRoute(this.follower);
  }

  /** The route knows better where the car is after a turn; the tracker may then start from there. */
  private followStep(follower: RouteFollower, s: MotionStep, wasStill: boolean): void {
    follower.step(s);
    const turns = follower.takeTurns();
    for (const { turnedRad, jumpedM, before } of turns) {
      if (jumpedM === undefined) continue;
      const turn = Math.round(Math.abs(turnedRad) / rad(1));
      const where = jump(before.alongM, jumpedM);
      this.notes.push(`a ${turn}° turn fitted nowhere near: to the route's nearest like it, ${where}`);
    }
    const isSure = turns.some(
      ({ fit, jumpedM }) => fit >= this.config.routeAnchorFit || jumpedM !== undefined,
    );
    if (isSure || (s.stopped && !wasStill)) this.restartFromRoute(follower);
  }

  private restartFromRoute(follower: RouteFollower): void {
    const { e, n, headingRad, sigmaM } = follower.estimate();
    const posSigmaM = clamp(sigmaM, LEAST_FOLLOWER_SIGMA_M, MOST_RESTART_SIGMA_M);
    this.tracking?.tracker.restart(e, n, headingRad, posSigmaM, FOLLOWER_HEADING_SIGMA_RAD);
  }

  private watchRejoin(dtS: number): void {
    const { routeJoinM, routeRejoinHeadingRad, routeRejoinS } = this.config;
    const car = this.route && this.tracking?.tracker.estimate();
    const near = car && this.nearestOnRoute(car, routeJoinM);
    const isOnRoute = near && Math.abs(wrap(near.headingRad - car.headingRad)) <= routeRejoinHeadingRad;
    this.onRouteS = isOnRoute ? this.onRouteS + dtS : 0;
    if (car && this.onRouteS >= routeRejoinS) this.joinRoute(car, routeJoinM);
  }

  private nearestOnRoute({ e, n }: { e: number; n: number }, maxM: number): NearestOnLine | null {
    if (!this.route || !this.tracking) return null;
    return nearestOnLine(this.route.lineIn(this.tracking.frame), e, n, maxM);
  }

  /** Follows the route from now on if the car is on it and does not face against it. */
  private joinRoute(car: CarInFrame, maxM: number): void {
    this.follower = null;
    this.onRouteS = 0;
    const near = this.nearestOnRoute(car, maxM);
    if (!near || Math.abs(wrap(near.headingRad - car.headingRad)) > Math.PI / 2) return;
    const line = this.route!.lineIn(this.tracking!.frame);
    const sigmaM = Math.max(LEAST_FOLLOWER_SIGMA_M, car.sigmaM);
    this.follower = new RouteFollower(line, this.config.follower, near.alongM, sigmaM);
  }

  /** The points of the active route; null without one. */
  setRoute(points: readonly LatLon[] | null): void {
    const { follower, route: old, tracking } = this;
    this.follower = null;
    this.onRouteS = 0;
    this.route = points && points.length >= 2 ? new RouteInFrame(points) : null;
    if (!tracking || !this.route) return;
    const followed = follower?.estimate();
    if (follower && followed && this.spliceOnto(old!.lineIn(tracking.frame), follower, followed)) return;
    const car = followed ?? tracking.tracker.estimate();
    if (car) this.joinRoute(car, this.config.routeNewJoinM);
  }

  /** Goes on from the old route onto the new one with all that is known about the car. */
  private spliceOnto(old: RouteLine, follower: RouteFollower, car: RouteEstimate): boolean {
    const { frame } = this.tracking!;
    const { routeSpliceM, routeSpliceBackM, routeJoinM } = this.config;
    const limits = { reachM: routeSpliceM, backM: routeSpliceBackM, joinM: routeJoinM };
    const spliced = splice(old, this.route!.pointsIn(frame), car, limits);
    if (!spliced) return false;
    const { line, alongM } = spliced;
    this.follower = follower.carryOn(line, alongM);
    this.route = new RouteInFrame(
      Array.from(line.cum, (_, i) => frame.toCoordinate(line.xy[2 * i], line.xy[2 * i + 1])),
    );
    return true;
  }

  estimate(): PhoneEstimate | null {
    if (!this.tracking) return null;
    const { frame, tracker } = this.tracking;
    const { maxAccuracyM, alternativeApartM, alternativeMinShare } = this.config;
    const published = (
      { e, n, headingRad }: CarInFrame,
      accuracyM: number,
      scale: number,
    ): Omit<PhoneEstimate, 'alternatives'> => ({
      tUs: this.nowUs,
      ...frame.toCoordinate(e, n),
      headingRad,
      accuracyM: clamp(accuracyM, LEAST_ACCURACY_M, maxAccuracyM),
      ...(this.lastSpeedMps !== undefined && { speedMps: Math.max(0, this.lastSpeedMps) * scale }),
      stopped: this.stopped,
    });
    if (this.follower) {
      const car = this.follower.estimate();
      return { ...published(car, car.sigmaM, car.scale), alternatives: [] };
    }
    const car = tracker.estimate();
    if (!car) return null;
    const hyps = tracker.hypotheses();
    const limits = { apartM: alternativeApartM, minShare: alternativeMinShare };
    return {
      ...published(car, uncertaintyM(car, hyps), car.k),
      alternatives: alternatives(car, hyps, limits).map(({ e, n, weight }) => ({
        ...frame.toCoordinate(e, n),
        weight,
      })),
    };
  }
}

/** Where the car is on the plane of the roads. */
interface CarInFrame {
  e: number;
  n: number;
  headingRad: number;
  sigmaM: number;
}

function jump(fromM: number, toM: number): string {
  return `${Math.round(Math.abs(toM - fromM))} m ${toM >= fromM ? 'ahead' : 'back'}`;
}
