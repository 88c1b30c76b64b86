import { rad, wrap } from '../../../../nav/geo/angle';
import { cos, log, sin, square } from '../../../../nav/geo/portableMath';
import type { RoadExit } from '../../../../nav/mapmatch/graph/graphRecords';
import {
  type Cause,
  copyOf,
  credit,
  edgeLen,
  enter,
  type Hypothesis,
  placeOn,
  position,
  roomAhead,
  type TrackerContext,
} from './hypothesis';

const MOST_JUNCTIONS = 20;

export interface Travel {
  /** Metres as measured. */
  distanceM: number;
  dtS: number;
  /** The speed was measured. */
  isKnown: boolean;
}

/** Moves a hypothesis by a measured distance. Where the road forks, its copies on the other ways go to `forks`. */
export function propagate(
  context: TrackerContext,
  h: Hypothesis,
  { distanceM: d, dtS, isKnown }: Travel,
  forks: Hypothesis[],
): void {
  const { config, psi } = context;
  h.pss += 2 * d * h.psk + d * d * h.pkk + config.alongNoise * d * (isKnown ? 1 : 10);
  h.psk += d * h.pkk;
  h.pkk += square(config.scaleWalk) * dtS;
  const roadM = h.k * d;
  h.drivenM += roadM;
  if (!h.edge) {
    h.fe += roadM * sin(psi + h.theta);
    h.fn += roadM * cos(psi + h.theta);
    credit(h, 'free', config.freeLogPerM * roadM);
  } else if (h.overrunM > 0) {
    const overrunM = h.overrunM + roadM;
    credit(h, 'overrun', (-config.overrunWeight * (square(overrunM) - square(h.overrunM))) / h.pss);
    h.overrunM = overrunM;
  } else {
    advance(context, h, roadM, forks);
  }
}

/** Moves a hypothesis along the roads, straight on wherever that is possible. */
export function advance(context: TrackerContext, h: Hypothesis, roadM: number, forks: Hypothesis[]): void {
  const { graph, config } = context;
  let leftM = roadM;
  const branch = (exit: RoadExit, cause: Cause, logWeight: number) => {
    const other = copyOf(h);
    take(context, other, exit, cause, logWeight);
    advance(context, other, leftM, forks);
    forks.push(other);
  };
  for (let junctions = 0; junctions < MOST_JUNCTIONS && leftM > 0; junctions++) {
    const room = roomAhead(h);
    if (leftM <= room) {
      h.offset += h.dir * leftM;
      return;
    }
    leftM -= room;
    h.offset = h.dir === 1 ? edgeLen(h.edge!) : 0;

    const exits = waysOn(graph, h.edge!.id, h.dir);
    const straight = exits.filter(({ turnRad }) => Math.abs(turnRad) < config.turnMinRad);
    if (straight.length === 0) {
      for (const exit of exits) {
        if (Math.abs(exit.turnRad) < config.bendMaxRad) branch(exit, 'nodeBend', config.bendLog);
      }
      h.overrunM = leftM;
      return;
    }
    const share = -log(straight.length);
    for (let i = 1; i < straight.length; i++) branch(straight[i], 'fork', share);
    take(context, h, straight[0], 'fork', share);
  }
}

function take(
  { graph, config }: TrackerContext,
  h: Hypothesis,
  exit: RoadExit,
  cause: Cause,
  logWeight: number,
): void {
  credit(h, cause, logWeight + (exit.againstOneway ? config.againstOnewayLog : 0));
  enter(h, graph.edge(exit.edge), exit.dir);
}

/** The ways on that a driver may take. One-way streets are left in: some drivers, and some maps, are wrong. */
export function waysOn(graph: TrackerContext['graph'], edge: number, dir: number): RoadExit[] {
  return graph.exits(edge, dir).filter(({ uTurn, restricted }) => !uTurn && !restricted);
}

/** How far ahead to look for whether the road bends. */
const CURVE_M = 15;
const STRAIGHT_RAD_PER_M = rad(0.2);

/** Compares the road's heading with the gyro's now and then; off the roads, looks for a road to join. */
export function checkHeading(context: TrackerContext, h: Hypothesis, joined: Hypothesis[]): void {
  const { config, psi } = context;
  if (h.drivenM < h.nextHeadingM || h.overrunM > 0) return;
  if (!h.edge) {
    h.nextHeadingM = h.drivenM + config.rejoinEveryM;
    rejoin(context, h, joined);
    return;
  }
  h.nextHeadingM = h.drivenM + config.headingEveryM;
  const { heading } = position(h, psi);
  const off = wrap(heading - (psi + h.theta));
  const ahead = placeOn(h.edge, h.dir, h.offset + h.dir * CURVE_M);
  const curve = Math.abs(wrap(ahead.heading - heading)) / CURVE_M;
  // In a bend the heading depends on where along it the car is, which is not known that well.
  const variance = square(config.headingSigmaRad) + curve * curve * h.pss;
  credit(h, 'heading', ((-0.5 * off * off) / variance) * (config.headingEveryM / config.headingCorrM));
  if (curve < STRAIGHT_RAD_PER_M) h.theta += config.thetaFollow * off;
}

/** Puts copies of an off-road hypothesis on the roads beside it that lead its way. */
function rejoin({ graph, config, psi }: TrackerContext, h: Hypothesis, joined: Hypothesis[]): void {
  const { rejoinRadiusM, rejoinReachM, rejoinHeadingRad, rejoinLog, headingSigmaRad, headingEveryM } = config;
  const reachM = Math.min(rejoinRadiusM + 2 * Math.sqrt(h.pss), rejoinReachM);
  for (const near of graph.edgesNear(h.fe, h.fn, reachM)) {
    for (const dir of [1, -1]) {
      const off = wrap(near.headingRad + (dir === 1 ? 0 : Math.PI) - (psi + h.theta));
      if (Math.abs(off) > rejoinHeadingRad) continue;
      const other = copyOf(h);
      Object.assign(other, { edge: near.edge, dir, offset: near.alongM, fe: 0, fn: 0, psk: 0 });
      other.pss = Math.min(h.pss, square(rejoinRadiusM)) + 25;
      other.nextHeadingM = h.drivenM + headingEveryM;
      const misfit = square(near.distanceM) / (h.pss + 25) + square(off / headingSigmaRad);
      credit(other, 'rejoin', rejoinLog - 0.5 * misfit);
      joined.push(other);
    }
  }
}
