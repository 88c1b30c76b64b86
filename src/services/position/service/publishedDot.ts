import type { RoadWeights } from '../../../nav/speed/speedAhead';
import type { PlainDot, ShownPosition } from '../shownPosition';
import { logPosition } from './positionRows';
import type { PositionState } from './state';

/** While another speed limit waits to be shown, it is asked for this often, even if the car stands. */
const SETTLING_US = 500_000;

interface Drawn {
  /** How much older than now the dot's estimate is. */
  behindUs?: number;
  /** The roads on which the car may be, when the map matcher tells. */
  roads?: RoadWeights;
}

/** The one place where a dot becomes the published position: together with what is around it just now. */
export function publishDot(s: PositionState, dot: PlainDot, { behindUs = 0, roads }: Drawn = {}): void {
  const { deps, shown, host, timing } = s;
  timing.drain(host.nav?.mapMatcher);
  shown.setUs = deps.nowUs();
  if (roads) shown.roads = { timestamp: dot.timestamp, weights: roads };
  shown.dot = dot;
  shown.position = withoutGaps({ ...dot, ...surroundings(s, dot) });
  logPosition(s, shown.position, behindUs);
  s.changes.emit();
}

/** Publishes the standing dot again, with everything around it up to date. */
export function republish(s: PositionState): void {
  if (s.shown.dot) publishDot(s, s.shown.dot);
}

export function republishIfDue(s: PositionState): void {
  const { dot, position, setUs } = s.shown;
  if (!dot) return;
  const settles = s.roadside?.waiting() && s.deps.nowUs() - setUs >= SETTLING_US;
  if (settles || questionFor(s, dot)?.distanceM !== position?.poseQuestion?.distanceM) republish(s);
}

/** The next drive begins on other roads, even while the dot still stands where the last one ended. */
export function forgetRoads({ shown }: PositionState): void {
  shown.roads = null;
}

/** Nothing is known of the car's place any more. */
export function withdrawDot({ shown, changes }: PositionState): void {
  shown.dot = null;
  shown.position = null;
  changes.emit();
}

function surroundings(s: PositionState, dot: PlainDot): Omit<ShownPosition, keyof PlainDot> {
  const { deps, shown, hold, host, outage } = s;
  const nowMs = deps.nowMs();
  const weights = shown.roads?.timestamp === dot.timestamp ? shown.roads.weights : undefined;
  const { current } = hold;
  return {
    ...deps.aside('speed limits and cameras', () => s.roadside?.at(dot, nowMs, weights)),
    simulatedOutage: outage.info(dot, nowMs, host.nav?.stats.obdDistanceM),
    poseQuestion: questionFor(s, dot),
    manual: current
      ? { placedAt: current.placedAt, confirmedAt: current.confirmedAt, asking: hold.asking() }
      : undefined,
    waitingForCar: shown.waitingForCar || undefined,
  };
}

function questionFor({ run }: PositionState, { source }: PlainDot): ShownPosition['poseQuestion'] {
  const { question } = run.pose;
  return question && (source === 'dr' || source === 'fused') ? { distanceM: question.distanceM } : undefined;
}

/** What is not known is left out. */
function withoutGaps<Rec extends object>(record: Rec): Rec {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Rec;
}
