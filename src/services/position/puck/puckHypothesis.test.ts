/*
 * Checks how the dot's place is chosen among the map matcher's hypotheses, how a route tells its
 * bearing near a place, and how the drawn dot follows its target. Places are metres around one
 * point and times stand in the data, so no clock is involved. The helpers fill in a plain cluster
 * or estimate, and tests override what they are about.
 */
import { expect, test } from 'vitest';
import type { LatLon } from '../../../nav/geo/frame';
import type { DrEstimate } from '../../../nav/mapmatch/navigator/navRecords';
import type { MapMatchCluster } from '../../../nav/mapmatch/particles/output';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { ahead, metresFrom, movedBy } from './localMetres';
import { type DrawnDot, puckHypothesis } from './puckHypothesis';
import { RouteCue } from './routeCue';
import { steadyDot } from './steadyDot';

const HERE = { lat: 50.45, lon: 30.52 };
const [NORTH, EAST, SOUTH] = [0, Math.PI / 2, Math.PI];
const northOf = (m: number) => movedBy(HERE, [0, m]);

function cluster(weight: number, northM: number, change: Partial<MapMatchCluster> = {}): MapMatchCluster {
  const shape = {
    headingRad: NORTH,
    headingSpreadRad: 0,
    spreadM: 3,
    covariance: [1, 0, 1],
    edge: 1,
    particles: 9,
  };
  return { weight, ...northOf(northM), ...shape, ...change } as MapMatchCluster;
}

/** Without a heading that is known well, unless the test gives one. */
function estimate(clusters: MapMatchCluster[], change: Partial<DrEstimate> = {}): DrEstimate {
  const mapMatch = { state: 'multimodal' as const, clusters, particles: 500, updateMs: 1, roads: [] };
  // A sigma of 1 rad is above the π/6 limit, so by default the heading counts against no cluster.
  const car = { headingRad: NORTH, headingSigmaRad: 1, speedMps: 10, accuracyM: 20 };
  return { tUs: 1e6, mode: 'dr', ...HERE, ...car, mapMatch, ...change };
}

const northward = new RouteCue([northOf(-50), northOf(500)]);
/**
 * The time equals the estimate's, so the last dot is compared where it lies, without being moved
 * ahead.
 */
const lastAt = (northM: number): DrawnDot => ({ ...northOf(northM), headingRad: NORTH, tUs: 1e6 });

// A last dot at 52 m is 12 m from the second cluster, within the 15 m limit; one at 56 m is 16 m
// away. A weight of 0.3 is just half of 0.6 and still enough, 0.29 is not.
test.each([
  ['the heaviest', [cluster(0.6, 0), cluster(0.4, 40)], {}, 0],
  [
    'the one that drives the route',
    [cluster(0.6, 0, { headingRad: SOUTH }), cluster(0.4, 40)],
    { route: northward },
    40,
  ],
  [
    'the last one, while it has half the weight',
    [cluster(0.6, 0), cluster(0.3, 40)],
    { last: lastAt(52) },
    40,
  ],
  ['no longer the last one', [cluster(0.6, 0), cluster(0.29, 40)], { last: lastAt(52) }, 0],
  ['not one far from the last', [cluster(0.6, 0), cluster(0.4, 40)], { last: lastAt(56) }, 0],
])('the dot is drawn at %s', (_, clusters, cues, northM) => {
  const puck = puckHypothesis(estimate(clusters), { allowed: true, route: null, last: null, ...cues });
  expect(puck).toMatchObject(northOf(northM));
});

test('a moving car is drawn on a road, a slow one may be in a yard', () => {
  const road = { ...northOf(9), headingRad: EAST };
  const at = (speedMps: number) =>
    puckHypothesis(estimate([cluster(1, 0, { road })], { speedMps }), {
      allowed: true,
      route: null,
      last: null,
    });
  // The limit is 15 / 3.6, about 4.17 m/s, so the two speeds lie on either side of it.
  expect([at(4.1), at(4.2)]).toEqual([expect.objectContaining(HERE), expect.objectContaining(road)]);
});

test('a well known heading outweighs the map matcher, and a parked car stays where it is', () => {
  const clusters = [cluster(0.9, 0, { headingRad: SOUTH }), cluster(0.1, 40)];
  const choose = (change: Partial<DrEstimate>) =>
    puckHypothesis(estimate(clusters, change), { allowed: true, route: null, last: null });
  // With the heading counting, the southbound cluster's 0.9 must fall below 0.1, which takes a
  // headingCueFactor above 9.
  expect(choose({ headingSigmaRad: 0.1 })).toMatchObject(northOf(40));
  expect(choose({ parkedOffRoad: true })).toBeNull();
});

test('a long route tells its way past a place as a plain search does', () => {
  const random = new Rng(4);
  const points: LatLon[] = [HERE];
  for (let i = 0; i < 2000; i++) {
    // The mean heading turns by 1/90 rad a step, about three and a half turns in all, so the route
    // winds.
    points.push(movedBy(points[i], ahead(i / 90 + random.gauss(), 20 * random.uniform())));
  }
  const cue = new RouteCue(points);
  let found = 0;
  for (let i = 0; i < 300; i++) {
    const place = movedBy(points[random.index(2000)], [30 * random.gauss(), 30 * random.gauss()]);
    const bearing = cue.bearingNear(place, 30);
    const slow = nearestBearing(points, place, 30);
    expect(bearing === undefined).toBe(slow === undefined);
    if (slow === undefined) continue;
    expect(bearing).toBeCloseTo(slow, 9);
    found++;
  }
  // Places out of reach give undefined on both sides; this makes sure that enough real bearings
  // were compared.
  expect(found).toBeGreaterThan(100);
});

function nearestBearing(points: LatLon[], place: LatLon, reachM: number): number | undefined {
  const sides = points.slice(1).map((to, i) => {
    const [a, b] = [metresFrom(place, points[i]), metresFrom(place, to)];
    const [de, dn] = [b[0] - a[0], b[1] - a[1]];
    // The place is the origin, and t is the nearest point's share of the way from a to b, held
    // between the ends. From [-10, 5] to [10, 5], t is 0.5, the distance 5 and the bearing π/2.
    const t = Math.min(1, Math.max(0, -(a[0] * de + a[1] * dn) / (de * de + dn * dn)));
    return { distanceM: Math.hypot(a[0] + t * de, a[1] + t * dn), bearing: Math.atan2(de, dn) };
  });
  const nearest = sides.reduce((best, side) => (side.distanceM < best.distanceM ? side : best));
  return nearest.distanceM <= reachM ? nearest.bearing : undefined;
}

test.each([
  ['catches up', 10, 0.5, 4],
  ['never lags by more than 15 m', 20, 0.5, 5],
  ['gives way slowly when it ran ahead', -5, 1, -1],
  ['jumps to a far place', 100, 0.5, 100],
  ['jumps after a gap', 10, 2.1, 10],
])('the dot %s', (_, targetM, dtS, movedM) => {
  const last = { ...HERE, headingRad: NORTH, tUs: 0 };
  const target = { ...northOf(targetM), headingRad: NORTH };
  const dot = steadyDot(target, last, { speedMps: 0, tUs: 1e6 * dtS });
  // Towards 20 m the dot moves 5 and stays 15 behind, the most it may lag; towards 10 m it moves 4
  // and may stay 6 behind.
  expect(metresFrom(HERE, dot)[1]).toBeCloseTo(movedM, 6);
});

test('the dot slides over to another road', () => {
  const last = { ...HERE, headingRad: NORTH, tUs: 0 };
  const target = { ...movedBy(HERE, [30, 10]), headingRad: NORTH };
  const [east, north] = metresFrom(HERE, steadyDot(target, last, { speedMps: 20, tUs: 500_000 }));
  // Half a second at 20 m/s covers the 10 m along the heading in full, while sideways 12.5 of the
  // 30 m are made up and 17.5 remain.
  expect([east, north]).toEqual([expect.closeTo(12.5, 6), expect.closeTo(10, 6)]);
});
