/** What a car's screen costs: a phone should spend under 1 % of one core on keeping it in step. */

import { CarRig } from '../src/car/testing/carScreenRig';
import { viaNames } from '../src/car/viaNames';
import type { LatLon } from '../src/nav/geo/frame';
import { destinationAtBearing } from '../src/nav/geo/geodesy';
import { Rng } from '../src/nav/mapmatch/particles/rng';
import type { RoutePlan } from '../src/services/routing/routePlan';
import type { GuidanceStep, RouteSnapshot } from '../src/services/routing/routeSnapshot';
import { maneuversAt } from '../src/services/routing/testing/plainPlan';
import { plainGuidance, plainRoute } from '../src/services/routing/testing/plainRoute';
import { fakeSource } from '../src/services/testing/fakeSource';
import { table } from './table';
import { timed } from './timed';

const POINTS = 10_000;
const ROUNDS = 30;
const POSITIONS = 9000;
const POSITIONS_PER_S = 5;

export default async function carScreen(): Promise<void> {
  const plans = threeWays();
  nameRoutes(plans);
  await mirrorDrive(plans);
}

/** 300 km each; the second and third share every other stretch with the first. */
function threeWays(): RoutePlan[] {
  const random = new Rng(1);
  const first = [{ lat: 46.5, lon: 30.7 }];
  for (let bearing = 0; first.length < POINTS; bearing = 0.3 * Math.sin(first.length / 200)) {
    first.push(destinationAtBearing(first.at(-1)!, bearing + 0.2 * random.gauss(), 30));
  }
  const beside = (side: number) =>
    first.map((point, i) => {
      const awayM = 5000 * Math.max(0, Math.sin((i / POINTS) * 10 * Math.PI));
      return destinationAtBearing(point, (side * Math.PI) / 2, awayM);
    });
  return [first, beside(1), beside(-1)].map(planAlong);
}

function planAlong(coordinates: LatLon[]): RoutePlan {
  const lengthM = 30 * (coordinates.length - 1);
  const stops = Array.from({ length: 5 }, (_, i) => {
    const share = (i + 1) / 6;
    const point = coordinates[Math.floor(share * coordinates.length)];
    return { ...point, point, key: `${i}`, atM: share * lengthM, atS: share * 14_400, side: null };
  });
  return { legs: [], lengthM, durationS: 14_400, coordinates, offRoadM: { start: 0, end: 0 }, stops };
}

function nameRoutes(plans: RoutePlan[]): void {
  const lines = plans.map(({ coordinates }) => coordinates);
  let asked = 0;
  const nameAt = () => {
    asked++;
    return null;
  };
  viaNames(lines, nameAt);
  const times = Array.from({ length: ROUNDS }, () => timed(() => viaNames(lines, nameAt))).sort(
    (a, b) => a - b,
  );
  table(`Naming three routes of ${POINTS.toLocaleString('en')} points, without the search for houses`, [
    {
      'houses asked for': asked / (ROUNDS + 1),
      median: `${times[ROUNDS >> 1].toFixed(1)} ms`,
      slowest: `${times[ROUNDS - 1].toFixed(1)} ms`,
    },
  ]);
}

async function mirrorDrive([plan, ...others]: RoutePlan[]): Promise<void> {
  const maneuvers = maneuversAt(
    plan,
    Array.from({ length: 148 }, (_, i) => ((i + 1) * plan.lengthM) / 150),
  );
  const route = plainRoute({
    destination: plan.coordinates.at(-1)!,
    stops: plan.stops!.map(({ key, lat, lon }) => ({ key, lat, lon, name: key })),
    plan,
    maneuvers,
    alternatives: others.map(other => ({ plan: other, deltaS: 300, labelAt: other.coordinates[0] })),
  });
  const rig = new CarRig();
  const routes = fakeSource<RouteSnapshot | null>(route);
  rig.begin({ routes: { ...routes, start() {}, stop() {}, chooseAlternative() {} } });
  const drive = () => {
    for (let i = 0; i < POSITIONS; i++) routes.set({ ...route, guidance: guidanceAt(plan, i / POSITIONS) });
  };
  drive();
  const ms = timed(drive);
  await rig.settle();
  table(`A drive of 300 km on the car's screen, at ${POSITIONS.toLocaleString('en')} positions`, [
    {
      'per position': `${((1000 * ms) / POSITIONS).toFixed(0)} µs`,
      'of one core': `${((100 * ms * POSITIONS_PER_S) / (1000 * POSITIONS)).toFixed(3)} %`,
    },
  ]);
}

function guidanceAt({ lengthM, durationS }: RoutePlan, share: number): GuidanceStep {
  const alongM = share * lengthM;
  const nextIndex = Math.floor(share * 149) + 1;
  return plainGuidance({
    progressAt: { lat: 0, lon: 0 },
    alongM,
    remainingM: lengthM - alongM,
    remainingS: (1 - share) * durationS,
    nextStop: 0,
    nextIndex,
    toNextM: 100,
  });
}
