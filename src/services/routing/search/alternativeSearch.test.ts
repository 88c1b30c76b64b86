import { describe, expect, it } from 'vitest';
import { haversineM } from '../../../nav/geo/geodesy';
import { edgeSet, labelPoint, planAlternatives, sharedM } from './alternativeSearch';
import { DetourSearch, detourMinutes } from './detourSearch';
import { drawnRoads } from './testing/drawnRoads';

// Three ways from A to D, each a little longer than the one above it; the last one is too long.
const town = drawnRoads(
  `
    S---A------------D---T
        |            |
        B------------C
        |            |
        E------------F
        |            |
        |            |
        |            |
        |            |
        |            |
        |            |
        G------------H
  `,
  { metres: 300 },
);
const { graph, frame, place } = town;

describe('alternatives', () => {
  const main = town.plan('S', 'T');
  const find = (rules = {}) => planAlternatives(graph, frame, place('S'), place('T'), main, {}, rules);

  it('are other ways that take hardly longer', () => {
    const { alternatives } = find({ maxSlower: 2 });
    expect([main, ...alternatives].map(town.passed)).toEqual(['AD', 'ABCD', 'ABEFCD']);
    const [first] = alternatives;
    expect(first.durationS).toBeCloseTo(
      town.plan('S', 'T', { avoid: new Map([[town.edge('AD'), 9]]) }).durationS,
      6,
    );
  });

  it('do not exist where each other way is much slower, or the same for the most part', () => {
    expect(find({ maxSlower: 1.05 }).alternatives).toEqual([]);
    expect(find({ maxSlower: 2, maxExtraS: 10 }).alternatives).toEqual([]);
    expect(find({ maxSlower: 2, maxShared: 0.1 })).toMatchObject({
      alternatives: [],
      stats: { searches: 3 },
    });
  });

  it('lead as near to a destination that no road reaches', () => {
    const shore = drawnRoads(
      `
      S-A---B   I-J C
        |           |
        |           |
        +-----------+
      `,
    );
    const [from, to] = [shore.place('S'), shore.place('IJ')];
    const route = shore.plan('S', 'IJ');
    expect(route.legs.at(-1)?.edge).toBe(shore.edge('AC'));
    expect(planAlternatives(shore.graph, shore.frame, from, to, route).alternatives).toEqual([]);
  });

  it('have their label in the middle of their own stretch', () => {
    const [other] = find({ maxSlower: 2 }).alternatives;
    const label = labelPoint(graph, other, [edgeSet(main)]);
    expect(haversineM(label, place('BC'))).toBeLessThan(5);
    expect(sharedM(graph, other, edgeSet(main))).toBeCloseTo(2 * 4 * 300, -1);
    const middle = labelPoint(graph, main, [edgeSet(main)]);
    expect(haversineM(middle, place('AD'))).toBeLessThan(5);
  });
});

describe('a detour', () => {
  const plan = town.plan('S', 'T');
  const line = {
    plan,
    at: (alongM: number) => ({
      point: frame.toCoordinate(Math.min(alongM, plan.lengthM), 0),
      headingRad: Math.PI / 2,
    }),
  };

  it('is the time to a place and back to the route, less that of the route', () => {
    const jobs = [
      { key: 'on the way', point: place('AD'), alongM: 3000 },
      { key: 'off the road', point: { lat: place('A').lat + 1, lon: place('A').lon }, alongM: 1000 },
      { key: 'beside', point: place('AB'), alongM: 1200 },
    ];
    const detours = new DetourSearch(graph, frame, line, 0, jobs).run();
    expect(detours.done).toBe(true);
    const [onTheWay, offTheRoad, beside] = detours.results;
    expect(onTheWay.detourS).toBeLessThan(1);
    expect(offTheRoad).toEqual({ key: 'off the road', detourS: null });
    expect(beside.detourS).toBeGreaterThan(60);

    const sliced = new DetourSearch(graph, frame, line, 0, jobs);
    const results = [];
    for (let slices = 0; slices < 100; slices++) results.push(...sliced.run(1).results);
    expect(results).toEqual(detours.results);
  });

  it('is told in minutes', () => {
    expect([29, 30, 89, 90, 600].map(detourMinutes)).toEqual([0, 1, 1, 2, 10]);
  });
});
