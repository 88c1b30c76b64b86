import type { LatLon, LocalFrame } from '../../geo/frame';
import { NodeFlag } from '../graph/graphFormat';
import type { RoadGraph } from '../graph/graphRecords';
import type { Rng } from '../particles/rng';
import { type DrivenPath, sample, speedsAlong, stepAt } from './path';
import type { RouteStep } from './route';

/** Samples per second of the true motion, and of the phone's sensors. */
export const RATE_HZ = 100;
const DT_S = 1 / RATE_HZ;

const ACCELERATE_MS2 = 1.7;
const BRAKE_MS2 = 2;
const REVERSE_MPS = 1.6;
/** Who creeps pulls away and stops so. */
const CREEP_MS2 = 0.7;

/** Drive to this point of the path, backwards if it lies behind, then stand for a while. */
export interface Leg {
  toM: number;
  thenStandS: number;
  /** No faster than this, and as gently as in a queue. */
  creepMps?: number;
}

/** The car as it really moved, sampled `RATE_HZ` times a second. */
export interface TrueMotion {
  startUs: number;
  frame: LocalFrame;
  e: Float64Array;
  n: Float64Array;
  /** Where the car faces, unwrapped. */
  headingRad: Float64Array;
  /** Negative in reverse. */
  speedMps: Float64Array;
  alongM: Float64Array;
  path: DrivenPath;
}

export interface TruePose extends LatLon {
  headingRad: number;
  speedMps: number;
  road: RouteStep;
}

export function truePoseAt(motion: TrueMotion, tUs: number): TruePose {
  const i = Math.min(Math.max(Math.round((tUs - motion.startUs) / (1e6 * DT_S)), 0), motion.e.length - 1);
  return {
    ...motion.frame.toCoordinate(motion.e[i], motion.n[i]),
    headingRad: motion.headingRad[i],
    speedMps: motion.speedMps[i],
    road: stepAt(motion.path, motion.alongM[i]),
  };
}

/** Lights and other waits of a drive through a city, with a standing car at both ends. */
export function cityLegs(graph: RoadGraph, path: DrivenPath, random: Rng): Leg[] {
  const legs: Leg[] = [{ toM: 0, thenStandS: 6 }];
  path.route.forEach(({ edge: id, dir }, k) => {
    const edge = graph.edge(id);
    const node = graph.node(dir === 1 ? edge.to : edge.from);
    const chance = node.flags & NodeFlag.signals ? 0.45 : node.edges.length > 2 ? 0.08 : 0;
    const lineM = path.endsM[k] - 8;
    if (random.uniform() >= chance || lineM < legs[legs.length - 1].toM + 40) return;
    legs.push({ toM: lineM, thenStandS: 3 + 35 * random.uniform() });
  });
  legs.push({ toM: path.lengthM, thenStandS: 5 });
  return legs;
}

export function move(
  graph: RoadGraph & { frame: LocalFrame },
  path: DrivenPath,
  { legs, startUs }: { legs: readonly Leg[]; startUs: number },
): TrueMotion {
  const limits = speedsAlong(graph, path, BRAKE_MS2);
  const along: number[] = [0];
  const speeds: number[] = [0];
  let at = 0;
  const add = (speed: number) => {
    at += speed * DT_S;
    along.push(at);
    speeds.push(speed);
  };
  for (const { toM, thenStandS, creepMps } of legs) {
    const way = Math.sign(toM - at);
    const [accelerateMS2, brakeMS2] = creepMps ? [CREEP_MS2, CREEP_MS2] : [ACCELERATE_MS2, BRAKE_MS2];
    let speed = 0;
    for (let leftM = Math.abs(toM - at); leftM > 0.02; leftM = way * (toM - at)) {
      const limit = creepMps ?? (way > 0 ? sample(limits, at) : REVERSE_MPS);
      const wanted = Math.max(0.1, Math.min(limit, Math.sqrt(2 * brakeMS2 * leftM)));
      speed = Math.min(wanted, speed + accelerateMS2 * DT_S);
      add(way * speed);
    }
    for (let i = 0; i < thenStandS * RATE_HZ; i++) add(0);
  }
  const alongM = Float64Array.from(along);
  return {
    startUs,
    frame: graph.frame,
    e: alongM.map(s => sample(path.e, s)),
    n: alongM.map(s => sample(path.n, s)),
    headingRad: alongM.map(s => sample(path.headingRad, s)),
    speedMps: Float64Array.from(speeds),
    alongM,
    path,
  };
}
