import { describe, expect, it } from 'vitest';
import { rad } from '../../../nav/geo/angle';
import { EdgeFlag, NodeFlag, RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import {
  congestion,
  congestionAt,
  DEFAULT_ROUTE_COSTS,
  edgeSeconds,
  edgeSpeedMps,
  entrySeconds,
  onPriorityRoad,
  passSeconds,
} from './routeCosts';

const costs = DEFAULT_ROUTE_COSTS;

/** A road in words: "primary urban 60". */
function road(words: string, lengthM = 200) {
  const look = { cls: 0, flags: 0, maxspeedKph: 0, lengthM };
  for (const word of words.split(' ')) {
    if (word in RoadClass) look.cls = RoadClass[word as keyof typeof RoadClass];
    else if (word in EdgeFlag) look.flags |= EdgeFlag[word as keyof typeof EdgeFlag];
    else look.maxspeedKph = Number(word);
  }
  return look;
}

it.each([
  ['residential attributes urban', 30],
  ['tertiary attributes urban', 50],
  ['secondary attributes urban', 65],
  ['residential attributes urban city 20', 18],
  ['primary attributes', 99],
  ['motorway attributes', 120],
  ['trunk attributes urban city bigCity 80', 70],
  ['trunk attributes urban city bigCity 60', 69],
  ['tertiary attributes unpaved', 30],
  ['tertiary unpaved', 45],
  ['motorway link', 66],
  ['primary roundabout', 30],
])('%s: %d km/h', (words, kph) => {
  expect(edgeSpeedMps(road(words), costs) * 3.6).toBeCloseTo(kph, 9);
});

it('adds the lights of a road by the part driven, and the rush hour on main roads of big cities', () => {
  const extra = (words: string, other = costs) =>
    edgeSeconds(road(words), 100, other) - 100 / edgeSpeedMps(road(words), costs);
  expect(extra('primary attributes signals')).toBeCloseTo(2.5, 9);
  expect(extra('primary signals')).toBe(0);
  const rush = { ...costs, congestion: 1.4 };
  expect(extra('tertiary attributes bigCity', rush)).toBeCloseTo(
    0.4 * edgeSeconds(road('tertiary attributes bigCity'), 100, costs),
    9,
  );
  expect(extra('residential attributes bigCity', rush)).toBe(0);
  expect(extra('primary attributes', rush)).toBe(0);
});

describe('passing a junction', () => {
  const pass = (node: { flags: number; degree: number }, degrees: number, priority = false, uTurn = false) =>
    passSeconds(node, { uTurn, turnRad: rad(degrees) }, costs, priority);

  it('costs time by its turn, its lights and who has to wait', () => {
    const lights = { flags: NodeFlag.signals, degree: 4 };
    expect([
      pass(lights, 10, true),
      pass(lights, 10),
      pass(lights, 90, true),
      pass(lights, 180, false, true),
    ]).toEqual([15, 17, 25, 30]);
    const plain = { flags: 0, degree: 3 };
    expect([-29, -31, -121, 121].map(turn => pass(plain, turn))).toEqual([2, 17, 22, 17]);
    expect([pass({ ...lights, degree: 2 }, 90), pass({ ...plain, degree: 2 }, 90)]).toEqual([5, 0]);
  });

  it('has priority on a road above all that join it', () => {
    const exits = [{ uTurn: true }, { uTurn: false }, { uTurn: false }];
    const { primary, secondary, tertiary } = RoadClass;
    expect(onPriorityRoad(primary, 1, exits, [primary, secondary, tertiary])).toBe(true);
    expect(onPriorityRoad(primary, 1, exits, [primary, secondary, secondary])).toBe(false);
    expect(onPriorityRoad(tertiary, 1, exits, [tertiary, secondary, tertiary])).toBe(false);
  });
});

it('makes roads dear that only lead to a door', () => {
  expect(entrySeconds(road('track private'), costs)).toBe(720);
  expect(entrySeconds(road('service minorService'), costs)).toBe(60);
  expect(entrySeconds(road('service'), costs)).toBe(0);
});

it('knows the rush hours of working days', () => {
  expect([congestion(0, 17.5), congestion(2, 9.99), congestion(4, 0), congestion(5, 8)]).toEqual([
    1.4, 1.1, 1, 1,
  ]);
  expect(congestionAt(new Date(2024, 4, 31, 8, 30))).toBe(1.3); // a Friday
  expect(congestionAt(new Date(2024, 5, 2, 8, 30))).toBe(1);
});
