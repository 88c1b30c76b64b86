import { describe, expect, it } from 'vitest';
import type { Box } from '../../nav/search/stops';
import { parkingNear, placesAlong } from './placesAlong';
import { RouteLine } from './routeLine';
import { place, planThrough } from './testing/plainPlan';

/** East for 2 km, then north for 1 km. */
const corner = planThrough([
  [0, 0],
  [2000, 0],
  [2000, 1000],
]);

const within =
  <Place extends { lat: number; lon: number }>(all: Place[]) =>
  (box: Box) =>
    all.filter(({ lat, lon }) => lat >= box.south && lat <= box.north && lon >= box.west && lon <= box.east);

describe('a route line', () => {
  it('answers in metres of the plan, whatever its line measures', () => {
    // The roads are 1 % longer than their drawn line.
    const line = new RouteLine({ ...corner, lengthM: 3030 });
    const { point, headingRad } = line.at(2525);
    expect(point.lat).toBeCloseTo(place(2000, 500).lat, 6);
    expect(headingRad).toBeCloseTo(0, 6);
    expect(line.project(place(1000, 30), 0, 100)!.alongM).toBeCloseTo(1010, 0);
    expect([line.at(-5).point, line.at(4000).point]).toEqual([corner.coordinates[0], corner.coordinates[2]]);
  });

  it.each<[string, [number, number], { from: number; ahead?: boolean }, number | null, string?]>([
    ['beside the line', [500, 300], { from: 0 }, 500, 'left'],
    ['on the other side', [500, -300], { from: 0 }, 500, 'right'],
    ['nearest round the corner', [2200, 700], { from: 0 }, 2700, 'right'],
    ['behind the car, from where it is', [500, 100], { from: 600 }, 600, 'left'],
    ['behind the car', [500, 100], { from: 600, ahead: true }, null],
    ['just ahead of the car', [700, 300], { from: 600, ahead: true }, 700, 'left'],
    ['before the start', [-50, 100], { from: 0, ahead: true }, null],
    ['too far away', [500, 600], { from: 0 }, null],
  ])('finds a place %s', (_, [e, n], { from, ahead }, alongM, side) => {
    const found = new RouteLine(corner).project(place(e, n), from, 500, { ahead });
    if (alongM === null) expect(found).toBeNull();
    else {
      expect(found!.alongM).toBeCloseTo(alongM, -0.5);
      expect(found!.side).toBe(side);
    }
  });
});

describe('places along a route', () => {
  const line = new RouteLine(
    planThrough([
      [0, 0],
      [50_000, 0],
    ]),
  );
  /** A place each 1.5 km, in no order. */
  const stations = Array.from({ length: 30 }, (_, i) => {
    const at = 1500 * ((i * 7) % 30) + 100;
    return { key: `p${at}`, at, ...place(at, 200) };
  });

  it('are listed a page at a time, and asked for no farther than that needs', () => {
    let farthest = 0;
    const ask = (box: Box) => {
      farthest = Math.max(farthest, line.project({ lat: box.north, lon: box.east }, 0, 2000)!.alongM);
      return within(stations)(box);
    };
    const first = placesAlong(line, 1000, ask);
    expect(first.hits.map(hit => hit.place.at)).toEqual(
      Array.from({ length: 10 }, (_, i) => 1600 + 1500 * i),
    );
    expect(first.more).toBe(true);
    expect(farthest).toBeLessThan(25_000);
    const rest = placesAlong(line, 1000, ask, { skip: 10, count: 25 });
    expect(rest.hits).toHaveLength(19);
    expect(rest.more).toBe(false);
  });

  it('are car parks for one point each, the destination first', () => {
    const parks = Array.from({ length: 16 }, (_, i) => ({ key: `p${i}`, ...place(40 * i) }));
    const points = [
      { key: 'destination', ...place(0) },
      { key: 's1', ...place(500) },
    ];
    const found = parkingNear(points, within(parks));
    expect(found.map(hit => `${hit.place.key} ${hit.forKey}`)).toEqual([
      ...Array.from({ length: 10 }, (_, i) => `p${i} destination`),
      'p12 s1',
      'p13 s1',
      'p11 s1',
    ]);
    expect(found[2].walkM).toBeCloseTo(80, 0);
  });
});
