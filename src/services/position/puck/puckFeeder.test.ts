/*
 * Drives a PuckFeeder with a clock, a position source and views made in the test, and checks the
 * poses that reach the views. Positions go in as metres east of one place and are turned back into
 * such metres on arrival, so the expected values are small whole numbers. Time moves only through
 * pass; calls without it share one instant.
 */
import { expect, test } from 'vitest';
import { Emitter } from '../../../platform/emitter';
import { FEED_FLAG_DOUBT, FEED_FLAG_SNAP } from '../../../platform/map/types';
import type { AdvanceEvent, ShownPosition } from '../shownPosition';
import { metresFrom, movedBy } from './localMetres';
import { PuckFeeder, type PuckView } from './puckFeeder';

const HERE = { lat: 50.45, lon: 30.52 };
const eastOf = (m: number) => movedBy(HERE, [m, 0]);
const EAST = Math.PI / 2;

type Fed = { eastM: number; courseDeg: number; leadMs: number; flags: number; halfDeg: number };

function createFeeder() {
  let nowMs = 0;
  let position: ShownPosition | null = null;
  const changes = new Emitter();
  const advances = new Emitter<[AdvanceEvent]>();
  const feeder = new PuckFeeder({
    position: { getSnapshot: () => position, subscribe: changes.on, onAdvance: advances.on },
    nowMs: () => nowMs,
  });
  feeder.start();
  const createView = () => {
    const fed: Fed[] = [];
    const view: PuckView = {
      feedUserLocation(lat, lon, courseDeg, _speed, _accuracy, leadMs, flags, halfDeg) {
        fed.push({ eastM: Math.round(metresFrom(HERE, { lat, lon })[0]), courseDeg, leadMs, flags, halfDeg });
      },
    };
    return { view, fed };
  };
  return {
    feeder,
    createView,
    pass(ms: number) {
      nowMs += ms;
    },
    publish(eastM: number | null, change: Partial<ShownPosition> = {}) {
      position =
        eastM === null
          ? null
          : {
              ...eastOf(eastM),
              headingRad: EAST,
              speedMps: 20,
              accuracyM: 5,
              timestamp: 0,
              source: 'dr',
              trust: 'TRUSTED',
              ...change,
            };
      // The feeder reads the snapshot inside its listener, so position must be set before this.
      changes.emit();
    },
    // Without knowsHeading the key is left out, and the feed carries the car along the published
    // heading instead of using the estimate's place.
    advance: (eastM: number, knowsHeading = true) =>
      advances.emit({ ...eastOf(eastM), speedMps: 20, tUs: 0, ...(knowsHeading && { headingRad: EAST }) }),
  };
}

const always = { active: () => true, hidden: () => false };

test('the puck is where the car will be when the next pose comes', () => {
  const { feeder, createView, pass, publish, advance } = createFeeder();
  const { view, fed } = createView();
  feeder.register(view, always);
  // Coming before any publication, this estimate yields no pose but becomes the base that later
  // ones are compared with.
  advance(100);
  publish(110);
  for (let i = 1; i <= 3; i++) {
    pass(100);
    advance(100 + 2 * i);
  }
  // The lead is 20 m/s for 100 ms, or 2 m: first 110 + 2, then 110 + 2 + 2 once the estimate has
  // moved from 100 to 102.
  expect(fed.map(({ eastM, leadMs }) => [eastM, leadMs])).toEqual([
    [112, 100],
    [114, 100],
    [116, 100],
    [118, 100],
  ]);
  pass(400);
  advance(114);
  // The 400 ms gap is now the longest one kept, so the lead grows to 8 m: 110 + 14 + 8 = 132.
  expect(fed.at(-1)).toMatchObject({ eastM: 132, leadMs: 400 });
});

test('without the car the puck goes on along its heading, for two seconds', () => {
  const { feeder, createView, pass, publish, advance } = createFeeder();
  const { view, fed } = createView();
  feeder.register(view, always);
  publish(0);
  for (const ms of [1000, 5000]) {
    pass(ms);
    advance(0, false);
  }
  // At 20 m/s the lead in metres is leadMs / 50. Without it the carried way remains: 20 m after 1
  // s, and 40 m after 6 s because of the cap.
  expect(fed.map(({ eastM, leadMs }) => eastM - leadMs / 50)).toEqual([0, 20, 40]);
});

test.each([
  ['glides', 79, {}, 0],
  ['jumps far', 90, {}, FEED_FLAG_SNAP],
  ['jumps round', 10, { headingRad: EAST + 2 }, FEED_FLAG_SNAP],
  ['jumps to where the driver put it', 10, { source: 'manual' as const }, FEED_FLAG_SNAP],
  ['glides in doubt', 10, { trust: 'UNTRUSTED' as const }, FEED_FLAG_DOUBT],
])('the puck %s', (_, eastM, change, flags) => {
  const { feeder, createView, publish } = createFeeder();
  const { view, fed } = createView();
  feeder.register(view, always);
  publish(0, { speedMps: 0 });
  // At speed 0 there is no lead, so the poses lie exactly eastM apart, to be held against the 80 m
  // limit.
  publish(eastM, { speedMps: 0, ...change });
  expect(fed.map(pose => pose.flags)).toEqual([FEED_FLAG_SNAP, flags]);
});

test('the puck jumps to where the car has come to while nobody looked', () => {
  const { feeder, createView, publish } = createFeeder();
  const { view, fed } = createView();
  let active = true;
  feeder.register(view, { ...always, active: () => active });
  publish(0);
  active = false;
  // Steps of 50 m stay under the 80 m limit, so the feed itself asks for no jump here: the second
  // one comes from wasFed, cleared while the view was inactive.
  for (let eastM = 50; eastM <= 5000; eastM += 50) publish(eastM);
  active = true;
  publish(5050);
  publish(5100);
  expect(fed.map(({ flags }) => flags)).toEqual([FEED_FLAG_SNAP, FEED_FLAG_SNAP, 0]);
});

test('a view that comes later starts at the last pose, one that fails is left alone', () => {
  const { feeder, createView, publish } = createFeeder();
  let calls = 0;
  feeder.register(
    {
      feedUserLocation: () => {
        calls++;
        throw new Error('gone');
      },
    },
    always,
  );
  publish(0);
  publish(1);
  expect(calls).toBe(1);
  const { view, fed } = createView();
  const compass = () => ({ courseDeg: 45, halfDeg: 12 });
  const { compassTurned, unregister } = feeder.register(view, { ...always, compass });
  compassTurned();
  unregister();
  compassTurned();
  // The last pose was 1 m plus 2 m of lead, and the compass replaces the car's course.
  const pose = { eastM: 3, courseDeg: 45, halfDeg: 12 };
  expect(fed).toEqual([
    expect.objectContaining({ ...pose, flags: FEED_FLAG_SNAP }),
    expect.objectContaining({ ...pose, flags: 0 }),
  ]);
});
