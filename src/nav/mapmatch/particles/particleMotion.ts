/*
 * Moves the particle cloud by one chunk of odometry, giving each particle its own step length from
 * its odometer error, noise and, while speed is unknown, its own speed. Particles off the roads
 * follow the measured turn and now and then join a nearby road; those on an edge take their
 * heading from the road and draw an exit at each junction. The exit shares are cached in the
 * filter state per edge, travel direction and gear. Random numbers come from the state's one
 * generator, so the order of draws decides the result.
 */
import { wrap } from '../../geo/angle';
import { clamp, cos, exp, sin } from '../../geo/portableMath';
import { EdgeFlag, NodeFlag, RoadClass } from '../graph/graphFormat';
import type { RoadEdge, RoadExit } from '../graph/graphRecords';
import type { OdometryChunk } from '../odometry';
import type { ExitChoice, FilterState } from './filterState';
import type { MapMatchConfig } from './mapMatchConfig';
import type { Particles } from './particles';
import { alignToRoad, edgeLength, headingAlong, putOnRoad } from './placing';
import { endSilence } from './unsettled';

/** Only a graph of zero-length edges takes more junctions than this in one step. */
const MAX_CROSSINGS = 50;
const MAX_CACHED_EXITS = 20000;

/** Moves every particle by one chunk; after a U-turn of the car some of them turn round. */
export function propagate(s: FilterState, chunk: OdometryChunk, uTurn: boolean): void {
  const { random, config } = s;
  const { p } = s.cloud;
  const { dsM, dpsiRad, reverse } = chunk;
  const seconds = Math.max(0, chunk.t1Us - chunk.t0Us) / 1e6;
  const walk = config.dksWalk > 0 && dsM > 0 ? config.dksWalk * Math.sqrt(seconds) : 0;
  // Spreads the share over the distance of a U-turn: with 0.2 over 20 m, a chunk of 5 m turns a
  // particle with probability 0.05, so four such chunks turn about 19 % of them.
  const flip = uTurn && !reverse ? (config.uTurnShare * dsM) / config.uTurnWindowM : 0;
  const flips = uTurn && !reverse;
  const speedSigma = chunk.speedUnknown ? chunk.speedSigmaMps : 0;
  if (speedSigma > 0) driftSpeeds(s, seconds);
  else if (s.speedsDiffer) endSilence(s);
  // Set only now, because the branches above need to know how it was at the previous chunk.
  s.speedsDiffer = speedSigma > 0;
  s.unsettled?.elsewhere?.drive(chunk);
  for (let i = 0; i < p.size; i++) {
    if (walk > 0) p.dks[i] = clamp(p.dks[i] + walk * random.gauss(), -config.dksMax, config.dksMax);
    const ownM = speedSigma > 0 ? speedSigma * p.faster[i] * seconds : 0;
    // Noise may shorten a step to nothing but never turns it backwards; the sign for reverse is
    // applied afterwards.
    const step = Math.max(0, dsM * (1 + p.dks[i]) + ownM + config.alongNoise * dsM * random.gauss());
    if (p.offRoad[i] === 1) {
      moveFreely(s, i, reverse ? -step : step, dpsiRad);
    } else {
      if (flips && random.uniform() < flip) p.dir[i] = -p.dir[i];
      p.offset[i] += travelOf(p, i, reverse) * step;
      followRoad(s, i, reverse);
    }
  }
}

/** Speeds part slowly, as those of cars do that were together at a light. */
function driftSpeeds({ cloud: { p }, random, config, speedsDiffer }: FilterState, seconds: number): void {
  // The first chunk of unknown speed keeps nothing and draws afresh. Later the squares of both
  // factors sum to 1, so the spread stays at one sigma; with 40 s, a particle keeps 37 % of its
  // value after 40 s.
  const kept = speedsDiffer ? exp(-seconds / config.ownSpeedS) : 0;
  const fresh = Math.sqrt(1 - kept * kept);
  for (let i = 0; i < p.size; i++) p.faster[i] = kept * p.faster[i] + fresh * random.gauss();
}

/** A reversing car moves against the way it faces, which is what `dir` tells. */
function travelOf(p: Particles, i: number, reverse: boolean): number {
  return reverse ? -p.dir[i] : p.dir[i];
}

/** Puts a particle that has moved along its edge where the roads lead from there. */
function followRoad(s: FilterState, i: number, reverse: boolean): void {
  const { p } = s.cloud;
  const edge = s.graph.edge(p.edge[i]);
  const along = p.offset[i];
  if (along >= 0 && along <= edgeLength(edge)) alignToRoad(p, i, edge);
  else crossJunctions(s, i, edge, reverse);
}

/** The particle has gone beyond the end of the edge that it comes from. */
function crossJunctions(s: FilterState, i: number, from: RoadEdge, reverse: boolean): void {
  const { graph } = s;
  const { p } = s.cloud;
  let edge = from;
  let travel = travelOf(p, i, reverse);
  let along = p.offset[i];
  let length = edgeLength(edge);
  for (let crossings = 0; (along > length || along < 0) && crossings < MAX_CROSSINGS; crossings++) {
    // On an edge of 80 m, an offset of 95 leaves 15 m to go. An exit of 50 m entered from its far
    // end then starts at offset 35.
    const beyond = along > length ? along - length : -along;
    const node = graph.node(travel === 1 ? edge.to : edge.from);
    if (node.flags & NodeFlag.boundary) {
      p.offset[i] = travel === 1 ? length : 0;
      p.dir[i] = reverse ? -travel : travel;
      // Sets position and heading at the very end of the edge, from which the rest of the step is
      // driven freely.
      alignToRoad(p, i, edge);
      const onward = reverse ? -beyond : beyond;
      p.offRoad[i] = 1;
      p.e[i] += onward * sin(p.psi[i]);
      p.n[i] += onward * cos(p.psi[i]);
      return;
    }
    const exit = chooseExit(s, edge.id, travel, reverse);
    if (exit) {
      edge = graph.edge(exit.edge);
      length = edgeLength(edge);
      travel = exit.dir;
    } else {
      // At a dead end the particle turns round on the same edge, and as `dir` follows from
      // `travel`, it faces the other way too.
      travel = -travel;
    }
    along = travel === 1 ? beyond : length - beyond;
  }
  p.edge[i] = edge.id;
  p.dir[i] = reverse ? -travel : travel;
  // Still needed when the crossings ran out before the step did.
  p.offset[i] = clamp(along, 0, length);
  alignToRoad(p, i, edge);
}

function chooseExit(s: FilterState, edge: number, travel: number, reverse: boolean): RoadExit | undefined {
  // Ids end far below 2^51, so two more bits still make an exact number.
  const key = edge * 4 + (travel === 1 ? 2 : 0) + (reverse ? 1 : 0);
  let choice = s.exitCache.get(key);
  if (!choice) {
    choice = weighExits(s, edge, travel, reverse);
    if (s.exitCache.size > MAX_CACHED_EXITS) s.exitCache.clear();
    s.exitCache.set(key, choice);
  }
  const { exits, shares } = choice;
  if (exits.length === 0) return undefined;
  const drawn = s.random.uniform();
  let k = 0;
  // Shares are running sums: weights 1, 0.5 and 0.01 give about 0.66, 0.99 and 1, so a draw of 0.7
  // takes the second exit. The last exit needs no test, whatever rounding did to its share.
  while (k < exits.length - 1 && shares[k] < drawn) k++;
  return exits[k];
}

function weighExits(s: FilterState, edge: number, travel: number, reverse: boolean): ExitChoice {
  const exits = s.graph.exits(edge, travel);
  const shares: number[] = [];
  let total = 0;
  for (const exit of exits) {
    total += exitWeight(s, exit, { reverse, onlyWay: exits.length === 1 });
    shares.push(total);
  }
  return { exits, shares: shares.map(share => share / total) };
}

function exitWeight(s: FilterState, exit: RoadExit, way: { reverse: boolean; onlyWay: boolean }): number {
  const config: MapMatchConfig = s.config;
  const edge = s.graph.edge(exit.edge);
  let weight = 1;
  // A reversing car faces against its travel, so the oneway rule does not count against it here.
  if (exit.againstOneway && !way.reverse) weight *= config.againstOnewayFactor;
  if (exit.restricted) weight *= config.restrictedFactor;
  if (exit.uTurn && !way.onlyWay) weight *= config.uTurnFactor;
  if (edge.flags & EdgeFlag.private) weight *= config.privateFactor;
  if (edge.cls === RoadClass.service) weight *= config.serviceFactor;
  return weight;
}

/** `step` is negative in reverse. */
function moveFreely(s: FilterState, i: number, step: number, dpsiRad: number): void {
  const { random, config } = s;
  const { p } = s.cloud;
  const turn = dpsiRad + config.offRoadHeadingNoise * Math.sqrt(Math.abs(step)) * random.gauss();
  // Half the turn gives the direction of the chord when the step bends evenly.
  const middle = p.psi[i] + turn / 2;
  p.e[i] += step * sin(middle);
  p.n[i] += step * cos(middle);
  p.psi[i] = wrap(p.psi[i] + turn);
  p.roadTurn[i] += turn;
  // A standing particle must not join a road merely because chunks keep coming.
  if (step !== 0 && random.uniform() < config.snapProbability) snapToRoad(s, i);
}

function snapToRoad(s: FilterState, i: number): void {
  const { config } = s;
  const { p } = s.cloud;
  // Only the nearest road is tried; if it runs another way, the particle stays free.
  const road = s.graph.edgesNear(p.e[i], p.n[i], config.snapRadiusM)[0];
  if (!road) return;
  for (const dir of [1, -1] as const) {
    if (Math.abs(wrap(headingAlong(road.headingRad, dir) - p.psi[i])) > config.snapHeadingRad) continue;
    // The jump to the road's heading is added to `roadTurn` as well.
    putOnRoad(p, i, { edge: road.edge, dir, offset: road.alongM });
    return;
  }
}
