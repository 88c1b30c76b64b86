import { wrap } from '../../../../nav/geo/angle';
import { clamp, log, square } from '../../../../nav/geo/portableMath';
import {
  copyOf,
  credit,
  edgeLen,
  enter,
  type Hypothesis,
  position,
  roomAhead,
  type TrackerContext,
} from './hypothesis';
import { advance, waysOn } from './roadMotion';
import type { DetectedTurn } from './turnDetector';

const MOST_JUNCTIONS = 30;

/** Arriving on `edge`, the car meets a junction `atM` ahead of where it was; behind it when negative. */
interface Junction {
  edge: number;
  dir: number;
  atM: number;
}

/**
 * After a turn the car has left a junction where one can turn like that. Gives the hypotheses just behind each
 * such junction near where the car was when the turn began, and those whose own road bent like the car.
 */
export function snap(
  context: TrackerContext,
  now: readonly Hypothesis[],
  turn: DetectedTurn,
  phoneM: number,
): Hypothesis[] {
  const hyps = now.flatMap(h => onBendingRoad(context, h));
  const midM = turn.midPhoneM ?? turn.startPhoneM;
  const way = {
    turned: wrap(context.psi - turn.startPsi),
    toMidM: midM - turn.startPhoneM,
    sinceM: phoneM - midM,
  };
  for (const start of turn.snapshot) if (start.edge) snapFrom(context, start, way, hyps);
  return hyps;
}

function onBendingRoad({ config, psi }: TrackerContext, h: Hypothesis): Hypothesis[] {
  if (!h.edge) return [h];
  if (h.overrunM > 0) return [];
  const off = wrap(position(h, psi).heading - (psi + h.theta));
  if (Math.abs(off) >= 2 * config.turnSigmaRad) return [];
  credit(h, 'roadBend', -0.5 * square(off / config.turnSigmaRad));
  return [h];
}

function snapFrom(
  context: TrackerContext,
  start: Hypothesis,
  { turned, toMidM, sinceM }: { turned: number; toMidM: number; sinceM: number },
  hyps: Hypothesis[],
): void {
  const { graph, config, psi } = context;
  const expectedM = start.k * toMidM;
  const variance = start.pss + square(toMidM) * start.pkk + 2 * toMidM * start.psk;
  const searchM = config.searchSigmas * Math.sqrt(variance);
  const covariance = start.psk + toMidM * start.pkk;
  const gain = covariance / variance;
  for (const junction of junctions(
    context,
    start,
    -searchM - config.searchSlackM,
    expectedM + searchM + config.searchSlackM,
  )) {
    const missM = junction.atM - start.overrunM - expectedM;
    for (const exit of waysOn(graph, junction.edge, junction.dir)) {
      const off = wrap(exit.turnRad - turned);
      if (Math.abs(off) > 2.5 * config.turnSigmaRad) continue;
      const h = copyOf(start);
      enter(h, graph.edge(exit.edge), exit.dir);
      h.pss = square(config.snapSigmaM);
      h.pkk = Math.max(0.0001, start.pkk - gain * covariance);
      h.psk = 0;
      h.k = clamp(start.k + gain * missM, config.scaleMin, config.scaleMax);
      h.nextHeadingM = h.drivenM + config.headingEveryM;
      h.overrunM = 0;
      credit(h, 'snapDist', (-0.5 * square(missM)) / variance);
      credit(h, 'snapVague', -0.5 * log(variance / square(config.snapSigmaM)));
      const against = exit.againstOneway ? config.againstOnewayLog : 0;
      credit(h, 'snapTurn', -0.5 * square(off / config.turnSigmaRad) + against);
      advance(context, h, h.k * sinceM, hyps);
      h.theta += config.thetaSnapFollow * wrap(position(h, psi).heading - (psi + h.theta));
      hyps.push(h);
    }
  }
}

/** The junctions on the way of a hypothesis that goes straight on, and the one that it has just passed. */
function junctions(context: TrackerContext, h: Hypothesis, fromM: number, toM: number): Junction[] {
  const { graph, config } = context;
  const found: Junction[] = [];
  const behindM = edgeLen(h.edge!) - roomAhead(h);
  if (-behindM >= fromM) {
    const arrival = arrivalStraightOnto(context, h);
    if (arrival) found.push({ ...arrival, atM: -behindM });
  }
  let [edge, dir, atM] = [h.edge!.id, h.dir, roomAhead(h)];
  for (let passed = 0; passed < MOST_JUNCTIONS && atM <= toM; passed++) {
    if (atM >= fromM) found.push({ edge, dir, atM });
    const on = waysOn(graph, edge, dir).find(({ turnRad }) => Math.abs(turnRad) < config.turnMinRad);
    if (!on) break;
    [edge, dir, atM] = [on.edge, on.dir, atM + edgeLen(graph.edge(on.edge))];
  }
  return found;
}

/** The road on which a car came that went straight onto the hypothesis's road. */
function arrivalStraightOnto(
  { graph, config }: TrackerContext,
  { edge: road, dir }: Hypothesis,
): Omit<Junction, 'atM'> | undefined {
  const node = graph.node(dir === 1 ? road!.from : road!.to);
  for (const { edge, end } of node.edges) {
    if (edge === road!.id) continue;
    const arriving = end === 1 ? 1 : -1;
    const isStraight = graph
      .exits(edge, arriving)
      .some(exit => exit.edge === road!.id && exit.dir === dir && Math.abs(exit.turnRad) < config.turnMinRad);
    if (isStraight) return { edge, dir: arriving };
  }
  return undefined;
}
