import type { RoadGraph } from './graph/graphRecords';
import type { OdometryChunk, OdometryTotals } from './odometry';
import { type FilterPrior, type StartOptions, startAnywhere, startAround } from './particles/cloudStarts';
import type { FilterOutput } from './particles/filterOutput';
import { type Circle, type FilterState, newState } from './particles/filterState';
import { takeLostTurn } from './particles/lostTurn';
import { DEFAULT_MAP_MATCH, type MapMatchConfig } from './particles/mapMatchConfig';
import { currentOutput, type RoadWeight } from './particles/output';
import { propagate } from './particles/particleMotion';
import { alignToRoad } from './particles/placing';
import * as queries from './particles/queries';
import { setSearchRegion, shiftSearchRegion } from './particles/searchRegion';
import { forgetOthers } from './particles/unsettled';
import { type FilterFix, weighByFix, weighByRoad } from './particles/weighing';
import { offRoadWeight } from './particles/weights';
import { updateWorkingSet } from './particles/workingSet';

/**
 * The map matcher: a cloud of weighted guesses where the car is and which way it faces, most of them bound to
 * a road. Odometry moves them, choosing a way at every junction; the shape of the roads, the dead-reckoned
 * pose and the fixes weigh them.
 *
 * It works in the navigator's east/north frame, headings clockwise from north. The same calls in the same
 * order give the same cloud to the last bit; asking for `output` is such a call.
 */
export class ParticleFilter {
  readonly config: MapMatchConfig;
  /** Durations in milliseconds, for statistics only; whoever reads the lists empties them. */
  updateTimes: number[] = [];
  startTimes: number[] = [];
  private lastUpdateMs = 0;
  private readonly state: FilterState;

  constructor(
    private readonly graph: RoadGraph,
    config: Partial<MapMatchConfig> = {},
    private readonly nowMs: () => number = () => performance.now(),
  ) {
    this.config = { ...DEFAULT_MAP_MATCH, ...config };
    this.state = newState(graph, this.config);
  }

  get isActive(): boolean {
    return this.state.cloud.isActive;
  }

  /** Whether the car hardly turned over the last ten metres. */
  get isStraight(): boolean {
    return this.state.car.isStraight;
  }

  init(pose: FilterPrior, totals: OdometryTotals, options: StartOptions = {}): void {
    const startMs = this.nowMs();
    startAround(this.state, pose, totals, options);
    this.startTimes.push(this.nowMs() - startMs);
  }

  /** Starts with unknown heading; false when the circle is too large, and then nothing changed. */
  initUnknown(circle: Circle, totals: OdometryTotals): boolean {
    const startMs = this.nowMs();
    const started = startAnywhere(this.state, circle, totals);
    if (started) this.startTimes.push(this.nowMs() - startMs);
    return started;
  }

  setSearchRegion(circle: Circle): void {
    setSearchRegion(this.state, circle);
  }

  /** Follows a move of the frame's origin, after the graph was given the new frame. */
  reframe(eastM: number, northM: number): void {
    const s = this.state;
    const { p } = s.cloud;
    for (let i = 0; i < p.size; i++) {
      if (p.offRoad[i] === 1) {
        p.e[i] -= eastM;
        p.n[i] -= northM;
      } else if (s.cloud.isActive) {
        alignToRoad(p, i, this.graph.edge(p.edge[i]));
      }
    }
    shiftSearchRegion(s, eastM, northM);
    s.unsettled?.elsewhere?.shift(eastM, northM);
    s.cloud.changed();
  }

  /** Somebody has told where the car is, so it is in none of the other places that were possible before. */
  forgetOthers(): void {
    forgetOthers(this.state);
  }

  stop(): void {
    this.state.cloud.stop();
  }

  /** Takes every chunk of odometry, also while no cloud is held: a later start builds on its totals. */
  onOdometry(chunk: OdometryChunk, prior: FilterPrior | null): void {
    const s = this.state;
    const { config, car, cloud, due } = s;
    car.read(chunk);
    if (!cloud.isActive || (chunk.stopped && !due.hasMoved)) return;

    const startMs = this.nowMs();
    if (chunk.stopped) {
      weighByRoad(s, prior, true);
    } else {
      due.moved();
      car.logTurn();
      const uTurn = Math.abs(car.turnOver(config.uTurnWindowM)) >= config.uTurnTurnRad;
      propagate(s, chunk, uTurn);
      if (due.takeWeighing(car.distanceM)) weighByRoad(s, prior, false);
      if (due.needsTiles(car.distanceM)) updateWorkingSet(s);
    }
    cloud.changed();
    this.record(this.nowMs() - startMs);
  }

  /** False when the fix lies far from every particle: the car was lost, and the cloud has to start again. */
  onFix(fix: FilterFix): boolean {
    const { cloud, fixSpacing, car } = this.state;
    if (!cloud.isActive || fixSpacing.isTooSoon(fix.coarse, car.distanceM)) return true;
    const startMs = this.nowMs();
    const found = weighByFix(this.state, fix);
    this.record(this.nowMs() - startMs);
    return found;
  }

  private record(ms: number): void {
    this.lastUpdateMs = ms;
    this.updateTimes.push(ms);
  }

  output(): FilterOutput {
    return currentOutput(this.state, this.lastUpdateMs);
  }

  /** Whether the car has turned where no road did, since this was last asked. */
  takeLostTurn(): boolean {
    return takeLostTurn(this.state);
  }

  offRoadWeight(): number {
    return offRoadWeight(this.state.cloud.p);
  }

  directionShare(headingRad: number, toleranceRad: number): number {
    return queries.directionShare(this.state, headingRad, toleranceRad);
  }

  dominantHeading(): queries.DominantPose {
    return queries.dominantPose(this.state);
  }

  straightRoadWeight(straightness: queries.Straightness): number {
    return queries.straightRoadWeight(this.state, straightness);
  }

  roadHeading(where: Parameters<typeof queries.roadHeading>[1]): queries.RoadHeading | null {
    return queries.roadHeading(this.state, where);
  }

  roadWeights(most = 16): RoadWeight[] {
    return queries.roadWeights(this.state, most);
  }

  nearestRoad(
    where: queries.RoadSearch,
    prefer: { edge: number; slackM: number } | null = null,
  ): queries.NearestRoad | null {
    return queries.nearestRoad(this.state, where, prefer);
  }

  roadsAround(where: queries.RoadSearch): queries.RoadsAround {
    return queries.roadsAround(this.state, where);
  }

  particles(most = Number.POSITIVE_INFINITY): queries.ParticleView[] {
    return queries.heaviestParticles(this.state, most);
  }
}
