import type { LatLon } from '../../../nav/geo/frame';
import { bearingRad, haversineM } from '../../../nav/geo/geodesy';
import type { Maneuver } from '../../routing/maneuver';
import { MeasuredLine } from '../../routing/measuredLine';
import type { PlanLeg, RoutePlan } from '../../routing/routePlan';
import type { RouteSnapshot } from '../../routing/routeSnapshot';
import { legCoordinates, legLengthM } from '../../routing/search/planLegs';
import type { RouteGraph } from '../../routing/search/routeGraph';
import { isStartTurnaround, turnSpeedMps } from '../announcer';

const CRUISE_MPS = 50 / 3.6;
const SPEED_UP_MPS2 = 1.5;
/** A driver brakes like this for a turn told early, and at most like that for one told late. */
const BRAKE_MPS2 = 2;
const HARD_BRAKE_MPS2 = 4;
/** Faster than this beyond its own speed nobody gets round a turn. */
const TOO_FAST_MPS = 3;
/** A longer halt is an errand, after which nobody knows what was said before. */
const REMEMBERED_S = 5;
const ROOM_M = 25;
/** Who is told to turn round on the way looks for a place to do so. */
const TURNING_ROOM_M = 50;
/** Where a road ends a driver stands for so long, and waits for a word. */
const PUZZLED_S = 8;
/** Astray for so long, and this near to the route, the car is on it again. */
const BACK_M = 40;
const ON_M = 3;
/** Two plans' turns this near to one another are the same one. */
const SAME_PLACE_M = 20;
/** Who has lost the route goes straight on for so long. */
const STRAY_M = 3000;

interface Habits {
  /** A turn that the driver misses though it was told. */
  overlooked: Maneuver | undefined;
  /** For how long the car stands at a stop. With 0 it rolls through without slowing down. */
  haltS: number;
}

/** Does what the voice says, and knows nothing else of the route: a turn that wasn't told in time is missed. */
export class ListeningDriver {
  speedMps = 0;
  /** Metres along the plan, or along the way taken instead of it. */
  alongM = 0;
  isAstray = false;
  /** The turns that came before the driver had heard of them. */
  readonly untold: Maneuver[] = [];
  private line: MeasuredLine;
  /** Of the way taken instead of the plan. */
  private lengthM = 0;
  private planId: number;
  private ahead: Maneuver[];
  private readonly told = new Set<Maneuver>();
  private waitedS = 0;
  /** Where the car came back upon the plan that it had left. */
  private backAtM = Number.NEGATIVE_INFINITY;
  /** Where the car last stood, and how far it has come from a turn there that nobody told. */
  private pulledOutM = 0;
  private waitedM = 0;

  constructor(
    private readonly graph: RouteGraph,
    private route: RouteSnapshot,
    private readonly habits: Habits,
  ) {
    this.planId = route.planId;
    this.line = new MeasuredLine(route.plan!);
    this.ahead = route.maneuvers!.slice(1);
  }

  get place(): LatLon & { headingRad: number } {
    const lineM = this.alongM * this.line.scale;
    const at = this.line.pointAt(lineM);
    return { ...at, headingRad: bearingRad(this.line.pointAt(lineM - 2), this.line.pointAt(lineM + 2)) };
  }

  hear(maneuver: Maneuver): void {
    this.told.add(maneuver);
  }

  /** Stops where it is said that this is the place, unless that lies right ahead. */
  hearOfStop(): void {
    const stop = this.ahead.find(({ kind }) => kind === 'stop');
    const brakingM = this.speedMps ** 2 / (2 * BRAKE_MPS2);
    if (!stop || this.habits.haltS === 0 || stop.atM < this.alongM + brakingM + ROOM_M) return;
    const here = { ...stop, atM: this.alongM + brakingM };
    this.ahead = [...this.ahead.filter(next => next !== stop), here].sort((a, b) => a.atM - b.atM);
  }

  /** Goes on by a new plan, or by the old one where it comes along again. */
  follow(route: RouteSnapshot): void {
    const { guidance } = route;
    if (!guidance) return;
    const isBack = this.isAstray && this.alongM > BACK_M && guidance.state === 'on' && guidance.offM < ON_M;
    const isNew = route.planId !== this.planId;
    if (!isNew && !isBack) return;
    // Who was told of a turn also knows of it when another plan leads there.
    const told = [...this.told];
    for (const next of route.maneuvers!)
      if (told.some(turn => turn.kind === next.kind && haversineM(turn, next) < SAME_PLACE_M))
        this.told.add(next);
    this.route = route;
    this.planId = route.planId;
    this.line = new MeasuredLine(route.plan!);
    this.alongM = guidance.alongM;
    this.pulledOutM = route.plan!.startTurnaround ? 0 : Number.NEGATIVE_INFINITY;
    this.waitedM = 0;
    this.isAstray = false;
    this.backAtM = isBack && !isNew ? this.alongM : Number.NEGATIVE_INFINITY;
    this.ahead = route.maneuvers!.filter(({ atM }, i) => i > 0 && atM >= this.alongM);
  }

  advance(seconds: number): void {
    const { ahead, alongM } = this;
    const { haltS } = this.habits;
    const slowed = ahead
      .filter(maneuver => (maneuver.kind === 'stop' ? haltS > 0 : this.told.has(maneuver)))
      .map(({ kind, atM }) => {
        const atTurnMps = kind === 'stop' ? 0 : turnSpeedMps(kind);
        return Math.sqrt(atTurnMps ** 2 + 2 * BRAKE_MPS2 * Math.max(0, atM - alongM));
      });
    if (this.isAstray) slowed.push(Math.sqrt(2 * BRAKE_MPS2 * Math.max(0, this.lengthM - alongM)));
    const wishedMps = Math.min(this.speedMps + SPEED_UP_MPS2 * seconds, CRUISE_MPS, ...slowed);
    this.speedMps = Math.max(0, this.speedMps - HARD_BRAKE_MPS2 * seconds, wishedMps);
    this.alongM += this.speedMps * seconds;
    const [next] = ahead;
    if (!next || this.alongM < next.atM - 1) return;
    if (next.kind === 'stop' && haltS > 0) {
      this.waitedS += seconds;
      this.speedMps = 0;
      this.alongM = next.atM - 1;
      if (this.waitedS < haltS) return;
      this.waitedS = 0;
      this.alongM = next.atM;
      this.pulledOutM = next.atM;
      this.waitedM = 0;
      if (haltS > REMEMBERED_S) this.told.clear();
    } else if (next.kind === 'stop' && ahead[1]?.kind === 'u-turn') {
      // Who rolls through can turn round a little later as well.
      this.pulledOutM = next.atM;
      this.waitedM = 0;
    }
    const pullsOut = next.atM < this.pulledOutM + ROOM_M;
    if (next.kind === 'u-turn' && !pullsOut && !this.told.has(next) && this.isRoadsEnd(next)) {
      this.waitedS += seconds;
      this.speedMps = 0;
      this.alongM = next.atM;
      if (this.waitedS < PUZZLED_S) return;
    }
    this.waitedS = 0;
    this.pass(next);
  }

  private isRoadsEnd(turn: Maneuver): boolean {
    return lengthOf(this.graph, straightOn(this.graph, this.route.plan!, turn)) < 1;
  }

  private pass(next: Maneuver): void {
    if (next.kind === 'stop' || next.kind === 'arrive') {
      this.ahead.shift();
      return;
    }
    const isTurnaround = next.kind === 'u-turn';
    const roomM = isTurnaround ? TURNING_ROOM_M : ROOM_M;
    // Where the car pulls out there is room to turn for a moment.
    if (!this.told.has(next) && next.atM < this.pulledOutM + ROOM_M && this.waitedM < roomM) {
      this.waitedM += this.alongM - next.atM;
      this.alongM = next.atM;
      return;
    }
    this.ahead.shift();
    const isFollowed =
      this.told.has(next) && (isTurnaround || this.speedMps < turnSpeedMps(next.kind) + TOO_FAST_MPS);
    // However late the word came, nobody turns round at speed.
    if (isFollowed && isTurnaround) this.speedMps = Math.min(this.speedMps, turnSpeedMps(next.kind));
    const isOverlooked = next === this.habits.overlooked;
    if (isFollowed && !isOverlooked) return;
    // Nobody can tell a turn to who comes back upon the route right before it, by chance.
    const isSurprise = next.atM < this.backAtM + BACK_M;
    if (!isOverlooked && !isSurprise) this.untold.push(next);
    this.stray(next);
  }

  /** Straight on, and on, where the route turns. */
  private stray(maneuver: Maneuver): void {
    const { graph } = this;
    const { plan } = this.route;
    const legs = straightOn(graph, plan!, maneuver);
    if (legs.length === 0) return;
    const coordinates = legs.flatMap(leg => legCoordinates(graph.edge(leg.edge), leg));
    const lengthM = lengthOf(graph, legs);
    this.line = new MeasuredLine({ coordinates, lengthM });
    this.lengthM = lengthM;
    this.alongM = 0;
    this.ahead = [];
    this.isAstray = true;
  }
}

function lengthOf(graph: RouteGraph, legs: readonly PlanLeg[]): number {
  return legs.reduce((sum, leg) => sum + legLengthM(graph.edge(leg.edge), leg), 0);
}

function straightOn(graph: RouteGraph, plan: RoutePlan, maneuver: Maneuver): PlanLeg[] {
  let atM = 0;
  const at = plan.legs.findIndex(leg => {
    atM += legLengthM(graph.edge(leg.edge), leg);
    return atM > maneuver.atM - 0.5;
  });
  let { edge, dir } = plan.legs[isStartTurnaround(maneuver) ? 0 : at];
  let avoided = plan.legs[at + 1]?.edge;
  const legs: PlanLeg[] = [];
  if (maneuver.kind === 'u-turn') {
    // Past the place to turn, to the end of the road.
    const road = graph.edge(edge);
    const endM = dir === 1 ? road.cum[road.cum.length - 1] : 0;
    legs.push({ edge, dir, fromM: plan.legs[at].toM, toM: endM });
    avoided = -1;
  }
  for (let m = 0; m < STRAY_M; ) {
    const open = graph
      .exits(edge, dir)
      .filter(exit => !exit.uTurn && !exit.againstOneway && !exit.restricted && exit.edge !== avoided)
      .sort((a, b) => Math.abs(a.turnRad) - Math.abs(b.turnRad));
    if (!open[0]) break;
    ({ edge, dir } = open[0]);
    avoided = -1;
    const road = graph.edge(edge);
    const length = road.cum[road.cum.length - 1];
    legs.push({ edge, dir, fromM: dir === 1 ? 0 : length, toM: dir === 1 ? length : 0 });
    m += road.lengthM;
  }
  return legs;
}
