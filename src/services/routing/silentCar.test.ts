import { expect, test } from 'vitest';
import { TOWN } from '../../nav/mapmatch/host/testing/sampleDrive';
import { createCarRig } from '../position/testing/carRig';
import { drive, townMap } from '../position/testing/town';
import { RouteRig } from './testing/routeRig';

const { A, E, F } = TOWN.at;

/** The car waits at a red light before its turn at B, from second 31 to 61. */
const LEGS = [
  { toM: 0, thenStandS: 3 },
  { toM: 220, thenStandS: 30 },
  { toM: 1500, thenStandS: 3 },
];

/** Leads a car from A by B and E to F, and gives the guidance's state in each second until it has arrived. */
function lead(hears: (what: 'fix' | 'speed', atS: number) => boolean) {
  const car = createCarRig({ roadGraph: townMap().roadGraph });
  if (hears('speed', 0)) car.setEngine('engine-running');
  else car.forgetCar();
  const route = new RouteRig(TOWN.bytes);
  const { inputs, truth } = drive('ABEF', { legs: LEGS });
  const states: string[] = [];
  let slices = 0;
  const playing = car.playing(
    inputs,
    { startUs: truth.startUs, placeAt: () => A },
    (input, atS) => 'imu' in input || hears('fix' in input ? 'fix' : 'speed', atS),
  );
  for (const _ of playing) {
    if (++slices % 10 !== 0) continue;
    route.wait(1);
    const dot = car.service.getSnapshot();
    if (!dot) continue;
    route.show(dot, { ...dot, timestamp: route.nowMs });
    if (!route.snapshot) {
      route.routes.start(F, { stops: [E] });
      route.wait();
    }
    const { state } = route.snapshot!.guidance!;
    states[slices / 10] = state;
    if (state === 'arrived') break;
  }
  return { states, plans: route.rows.map(({ reason }) => reason), stops: route.snapshot!.stops };
}

test.each<[string, Parameters<typeof lead>[0]]>([
  ['on an ordinary drive without an adapter', what => what === 'fix'],
  ['through a tunnel of a minute with one', (what, atS) => what === 'speed' || atS < 20 || atS > 80],
  [
    'from a red light where the satellites went for a while',
    (what, atS) => what === 'fix' && (atS < 35 || atS > 58),
  ],
])('a car is led without a pause %s', (_, hears) => {
  const { states, plans } = lead(hears);
  expect([...new Set(states.filter(Boolean))]).toEqual(['on', 'arrived']);
  expect(plans).toEqual(['new']);
});

test('jammed and without an adapter a car is not led, until the satellites find it', () => {
  const { states, plans, stops } = lead((what, atS) => what === 'fix' && (atS < 20 || atS > 85));
  expect(new Set(states.slice(30, 85))).toEqual(new Set(['unsure']));
  expect(new Set(states.slice(90, -1))).toEqual(new Set(['on']));
  expect(states.at(-1)).toBe('arrived');
  expect(plans).toEqual(['new']);
  expect(stops).toEqual([]);
});
