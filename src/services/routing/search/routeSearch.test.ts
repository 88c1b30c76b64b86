import { describe, expect, it } from 'vitest';
import { cityRoads, openRoads } from '../../../../bench/cityRoads';
import { rad } from '../../../nav/geo/angle';
import { EdgeFlag, Oneway, RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import type { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import type { RoutePlan } from '../routePlan';
import { turnsAtCutEnd } from './planLegs';
import { DEFAULT_ROUTE_COSTS, edgeSeconds, entrySeconds, onPriorityRoad, passSeconds } from './routeCosts';
import type { RouteGraph } from './routeGraph';
import { planRoute, RouteSearch, type RouteSearchOptions } from './routeSearch';
import { MinHeap } from './stateTable';
import { drawnRoads } from './testing/drawnRoads';

const costs = DEFAULT_ROUTE_COSTS;

describe('in a city', () => {
  const graph = openRoads(cityRoads('Chisinau'));
  const { frame } = graph;
  const random = new Rng(11);

  /** The middle of a street with no other road near. */
  function anywhere() {
    for (;;) {
      const [e, n] = [6000 * (random.uniform() - 0.5), 6000 * (random.uniform() - 0.5)];
      const near = graph.edgesNear(e, n, 200).find(({ edge: { cls, flags } }) => {
        return cls <= RoadClass.residential && !(flags & (EdgeFlag.private | EdgeFlag.minorService));
      });
      if (near && graph.edgesNear(near.e, near.n, 15).length === 1) return near;
    }
  }

  it('finds lawful routes hardly dearer than the cheapest, 200 times', () => {
    const ratios: number[] = [];
    for (let from = 0; from < 5; from++) {
      const start = anywhere();
      const costTo = cheapestFrom(graph, start);
      for (let to = 0; to < 45; to++) {
        const end = anywhere();
        const best = costTo(end);
        if (end.edge === start.edge || best === Number.POSITIVE_INFINITY) continue;
        const [a, b] = [start, end].map(({ e, n }) => frame.toCoordinate(e, n));
        const route = planRoute(graph, frame, a, b);
        if (route.status === 'failed') throw new Error(route.reason);
        const { cost, entryS } = drive(graph, route.plan);
        expect(route.plan.durationS).toBeCloseTo(cost - entryS, 3);
        ratios.push(cost / best);
      }
    }
    expect(ratios.length).toBeGreaterThan(200);
    expect(Math.min(...ratios)).toBeGreaterThan(0.999);
    expect(ratios.reduce((sum, ratio) => sum + ratio, 0) / ratios.length).toBeLessThan(1.06);
  });

  it('finds the same on a graph that knows no junctions, only roads', () => {
    const plain: RouteGraph = {
      edgesNear: (e, n, radiusM) => graph.edgesNear(e, n, radiusM),
      edge: id => graph.edge(id),
      node: id => graph.node(id),
      exits: (edge, dir) => graph.exits(edge, dir),
    };
    for (let i = 0; i < 5; i++) {
      const [from, to] = [anywhere(), anywhere()].map(({ e, n }) => frame.toCoordinate(e, n));
      const route = planRoute(plain, frame, from, to);
      const { stats, ...same } = planRoute(graph, frame, from, to);
      expect(route).toMatchObject({ ...same, stats: { states: stats.states, tilesRead: 0 } });
    }
  });
});

it('turns no driver round where the demo region ends', () => {
  const graph = openRoads(cityRoads('Odesa'));
  const random = new Rng(31);
  const anywhere = () => {
    for (;;) {
      const [e, n] = [8000 * (random.uniform() - 0.5), 8000 * (random.uniform() - 0.5)];
      const [near] = graph.edgesNear(e, n, 200);
      if (near) return near;
    }
  };
  for (let i = 0; i < 400; i++) {
    const [start, end] = [anywhere(), anywhere()];
    const [from, to] = [start, end].map(({ e, n }) => graph.frame.toCoordinate(e, n));
    const headingRad = start.headingRad + (random.uniform() < 0.5 ? Math.PI : 0);
    const route = planRoute(graph, graph.frame, { ...from, headingRad, speedMps: 10 }, to);
    if (route.status === 'failed') throw new Error(route.reason);
    const { legs } = route.plan;
    const turns = legs.slice(1).filter((leg, l) => turnsAtCutEnd(graph, legs[l], leg));
    expect(turns, `from ${from.lat},${from.lon} to ${to.lat},${to.lon}`).toEqual([]);
  }
});

describe('a route', () => {
  const blocks = `
    A-----B-----C-----D
    |     |     |     |
    E-----F-----G-----H
  `;
  const east = (town: ReturnType<typeof drawnRoads>, place: string) => ({
    ...town.place(place),
    headingRad: Math.PI / 2,
  });

  it('on one road is that road', () => {
    const { plan, edge, graph } = drawnRoads('A----------B');
    const route = plan('A', 'AB');
    expect(route.legs).toEqual([{ edge: edge('AB'), dir: 1, fromM: 0, toM: expect.closeTo(275, 0) }]);
    expect(route.lengthM).toBeCloseTo(275, 0);
    expect(route.coordinates).toHaveLength(2);
    expect(graph.edge(edge('AB')).lengthM).toBeCloseTo(550, 0);
  });

  it('to a place behind the car on a one-way goes round the block', () => {
    const town = drawnRoads(blocks, { roads: { ABCD: 'oneway' } });
    const { C, B } = town.at;
    const [from, to] = [0.8, 0.2].map(t => ({ lat: B.lat, lon: B.lon + t * (C.lon - B.lon) }));
    const route = planRoute(town.graph, town.frame, from, to);
    if (route.status === 'failed') throw new Error(route.reason);
    expect(town.passed(route.plan)).toBe('CGFB');
  });

  it.each([
    ['turns round first when nothing else leads there', { speedMps: 10 }, true, 30],
    ['counts a standing car the same', { headingSigmaRad: rad(30) }, true, 30],
    ['does not believe a vague heading', { headingSigmaRad: rad(40) }, undefined, 0],
  ])('%s', (_, car, startTurnaround, extraS) => {
    const town = drawnRoads('A----------B', { metres: 1000 });
    const route = town.plan({ ...east(town, 'AB'), ...car }, 'A');
    const plain = town.plan('AB', 'A');
    expect(route.startTurnaround).toBe(startTurnaround);
    expect(route.durationS - plain.durationS).toBeCloseTo(extraS, 6);
  });

  it('of a moving car goes round the block rather than against its heading', () => {
    const town = drawnRoads(blocks);
    expect(town.passed(town.plan({ ...east(town, 'BC'), speedMps: 10 }, 'AB'))).toBe('CGFB');
    expect(town.passed(town.plan(east(town, 'BC'), 'AB'))).toBe('B');
  });

  it.each([
    ['leads a fast car past a turn that it can no longer take', 50, 30, {}, 'BCED'],
    ['takes the turn that is far enough', 50, 70, {}, 'B'],
    ['takes the one for which a car has slowed down', 25, 15, {}, 'B'],
    ['takes it where every driver has to turn', 50, 30, { CB: 'oneway' }, 'B'],
  ])('%s', (_, kph, awayM, roads, way) => {
    const town = drawnRoads('A------B--------C\n       |        |\n       D--------E', { metres: 25, roads });
    const { A, B } = town.at;
    const lon = B.lon - ((B.lon - A.lon) * awayM) / (7 * 25);
    const plan = town.plan({ ...east(town, 'A'), lon, speedMps: kph / 3.6 }, 'D');
    expect(town.passed(plan)).toBe(way);
    expect(plan.durationS).toBeLessThan(90);
  });

  it('does not take a moving car for one on the side street that it has just passed', () => {
    const picture = `
      D
       \\
        \\
      A--B-C-------------E
      |    |             |
      F----H-------------G
    `;
    const town = drawnRoads(picture, { metres: 4 });
    const plan = town.plan(
      { ...town.place('CE'), lon: town.at.C.lon + 1e-5, headingRad: Math.PI / 2, speedMps: 8 },
      'A',
    );
    expect(town.passed(plan)).toBe('EGHFA');
  });

  it('takes the ramp that a fast car may just be leaving by', () => {
    const picture = `
      A-------B-------------C
                  D---------E
    `;
    const motorway = { ABC: 'motorway oneway', BD: 'motorway link oneway', DE: '', CE: '' };
    const town = drawnRoads(picture, { metres: 50, roads: motorway });
    const { A, B } = town.at;
    const lon = B.lon - 0.05 * (B.lon - A.lon);
    expect(town.passed(town.plan({ ...east(town, 'A'), lon, speedMps: 25 }, 'DE'))).toBe('BD');
  });

  it('turns round where the map is cut off only when no other way leads there', () => {
    // From A nobody may turn right at B.
    const picture = `
      A---B-D
      |   |
      |   |
      |   |
      |   |
      |   |
      |   |
      |   |
      F---E
    `;
    const way = (end: string, roads: Record<string, string> = {}) => {
      const town = drawnRoads(picture, { metres: 100, nodes: { D: end }, turns: { ABE: 'no' }, roads });
      const plan = town.plan('AB', 'BE');
      return [town.passed(plan), Math.round(plan.durationS)];
    };
    const [turning, seconds] = way('');
    expect(turning).toBe('BDB');
    expect(way('boundary')[0]).toBe('AFE');
    expect(way('boundary', { EF: 'oneway' })).toEqual(['BDB', seconds]);
  });

  it('uses a road for residents only to start or end there, or when there is no other', () => {
    const way = (route: string, roads: Record<string, string>) => {
      const town = drawnRoads('A---B---C---D\n    |   |\n    |   |\n    E---F', { roads });
      const [from, to] = route.split(' ');
      const plan = town.plan(from, to);
      return [town.passed(plan), Math.round(plan.durationS)];
    };
    const [direct, seconds] = way('AB CD', {});
    expect(direct).toBe('BC');
    expect(way('AB CD', { BC: 'noThrough' })[0]).toBe('BEFC');
    expect(way('AB CD', { BC: 'noThrough', FE: 'oneway' })).toEqual(['BC', seconds]);
    for (const route of ['BC CD', 'AB BC', 'BC FC']) {
      expect(way(route, { BC: 'noThrough' }), route).toEqual(way(route, {}));
    }
  });

  it('begins on the road for residents where the car stands, though another runs close by', () => {
    const drawn = drawnRoads('A-------C------E\n|       |\nB-------D', {
      metres: 9,
      roads: { AC: 'noThrough' },
    });
    expect(drawn.plan('AC', 'E').legs[0].edge).toBe(drawn.edge('AC'));
  });

  it.each([
    ['a public road up to 50 m farther than a private one', 20, 'BD'],
    ['the private one when the other is farther', 30, 'AC'],
  ])('ends on %s', (_, metres, road) => {
    const drawn = drawnRoads('A-------C\n|       |\nB-------D', { metres, roads: { AC: 'private', BD: '' } });
    const { legs } = drawn.plan('B', 'AC');
    expect(legs.at(-1)!.edge).toBe(drawn.edge(road));
  });

  it('does not exist between separate networks, which costs no search', () => {
    const { graph, frame, place } = drawnRoads(`${blocks}\n\n\n\n\n\n\n\n\n\n\n\n    I-----J`);
    const search = new RouteSearch(graph, frame, place('A'), place('J'));
    expect(search.run()).toMatchObject({ status: 'failed', reason: 'no-route', stats: { states: 0 } });
  });

  it('is the same whether searched at once or in slices', () => {
    const { graph, frame, place, plan } = drawnRoads(blocks);
    const search = new RouteSearch(graph, frame, place('A'), place('H'));
    expect(search.run(0)).toMatchObject({ status: 'more', stats: { states: 0 } });
    let result = search.run(1);
    for (let slices = 0; result.status === 'more' && slices < 100; slices++) result = search.run(1);
    expect(result).toMatchObject({ status: 'done', plan: plan('A', 'H') });
    expect(search.run()).toBe(result);
  });

  it('uses small roads far from both ends only when there are no others', () => {
    const far = { hierarchy: [[400, RoadClass.primary]] } as const;
    const picture = blocks.replaceAll('-----', '------------------');
    const way = (roads: Record<string, string>, options: RouteSearchOptions) => {
      const town = drawnRoads(picture, { roads });
      return town.passed(town.plan('AB', 'CD', options));
    };
    expect(way({ BFGC: 'primary 25' }, {})).toBe('BC');
    expect(way({ BFGC: 'primary 25' }, far)).toBe('BFGC');
    expect(way({}, far)).toBe('BC');
    // The main road leads nowhere, and nobody may come back on it.
    const trap = drawnRoads('A--------------B--------------C\n               |\n               D', {
      roads: { BD: 'primary oneway' },
    });
    expect(trap.passed(trap.plan('AB', 'BC', far))).toBe('B');
  });

  it('begins anew with a heavier weight when the search grows, and gives up in the end', () => {
    const { graph, frame, place, plan } = drawnRoads(blocks);
    const search = (options: RouteSearchOptions) => planRoute(graph, frame, place('A'), place('GH'), options);
    const fallen = search({ fallbackAfterStates: 1 });
    expect(fallen).toMatchObject({ status: 'done', plan: plan('A', 'GH'), stats: { fellBackAt: 2 } });
    expect(search({ fallbackAfterStates: 1, heuristicWeight: 2 }).stats).not.toHaveProperty('fellBackAt');
    expect(search({ maxStates: 1 })).toMatchObject({ status: 'failed', reason: 'too-far' });
  });

  it('keeps off avoided roads and onto preferred ones, and still tells the true time', () => {
    const town = drawnRoads(blocks);
    const direct = town.plan('AB', 'CD');
    const off = town.plan('AB', 'CD', { avoid: new Map([[town.edge('BC'), 5]]) });
    expect([direct, off].map(town.passed)).toEqual(['BC', 'BFGC']);
    const onto = town.plan('AB', 'CD', { avoid: new Map([[town.edge('BC'), 0.5]]) });
    expect(onto).toMatchObject({ legs: direct.legs, durationS: expect.closeTo(direct.durationS, 6) });
  });
});

type Place = ReturnType<TiledRoadGraph['edgesNear']>[number];

/** The cheapest cost from one place to any other, by trying every road in the order of its cost. */
function cheapestFrom(graph: TiledRoadGraph, start: Place): (to: Place) => number {
  const reached = new Map<number, number>();
  const done = new Map<number, number>();
  const open = new MinHeap();
  const states: number[] = [];
  const offer = (state: number, cost: number) => {
    if (cost >= (reached.get(state) ?? Number.POSITIVE_INFINITY)) return;
    reached.set(state, cost);
    open.push(cost, states.push(state) - 1);
  };
  const part = ({ edge, alongM }: Place, dir: number) => {
    const length = edge.cum[edge.cum.length - 1];
    return edgeSeconds(edge, ((dir === 1 ? length - alongM : alongM) / length) * edge.lengthM, costs);
  };
  const { id, oneway } = start.edge;
  if (oneway !== Oneway.backward) offer(id + 1, part(start, 1));
  if (oneway !== Oneway.forward) offer(-id - 1, part(start, -1));
  const passed = new Map<number, number>();
  for (let at = open.pop(); at !== undefined; at = open.pop()) {
    const state = states[at];
    if (done.has(state)) continue;
    const cost = reached.get(state)!;
    done.set(state, cost);
    for (const { exit, edge, passS } of waysOn(graph, Math.abs(state) - 1, Math.sign(state))) {
      const next = exit.dir * (edge.id + 1);
      passed.set(next, Math.min(passed.get(next) ?? Number.POSITIVE_INFINITY, cost + passS));
      offer(next, cost + passS + entrySeconds(edge, costs) + edgeSeconds(edge, edge.lengthM, costs));
    }
  }
  return to => {
    const arrivals = [1, -1].map(
      dir => (passed.get(dir * (to.edge.id + 1)) ?? Number.POSITIVE_INFINITY) + part(to, -dir),
    );
    return Math.min(...arrivals);
  };
}

/** Where one may drive on at the end of a road, and what passing the junction costs. */
function waysOn(graph: TiledRoadGraph, id: number, dir: number) {
  const { cls, from, to } = graph.edge(id);
  const node = graph.node(dir === 1 ? to : from);
  const exits = graph.exits(id, dir);
  const edges = exits.map(({ edge }) => graph.edge(edge));
  const classes = edges.map(edge => edge.cls);
  const ways = exits.map((exit, i) => {
    const passS = passSeconds(node, exit, costs, onPriorityRoad(cls, i, exits, classes));
    return { exit, edge: edges[i], passS };
  });
  const open = ways.filter(({ exit }) => !exit.againstOneway && !exit.restricted && !exit.uTurn);
  return open.length > 0 ? open : ways.filter(({ exit }) => exit.uTurn && !exit.againstOneway);
}

/** Drives a plan leg by leg; fails where that isn't allowed. */
function drive(graph: TiledRoadGraph, { legs }: RoutePlan): { cost: number; entryS: number } {
  let cost = 0;
  let entryS = 0;
  legs.forEach((leg, i) => {
    const edge = graph.edge(leg.edge);
    const length = edge.cum[edge.cum.length - 1];
    cost += edgeSeconds(edge, (Math.abs(leg.toM - leg.fromM) / length) * edge.lengthM, costs);
    if (i === 0) return;
    const [before] = legs.slice(i - 1);
    const way = waysOn(graph, before.edge, before.dir).find(
      ({ exit }) => exit.edge === leg.edge && exit.dir === leg.dir,
    );
    if (!way) throw new Error(`leg ${i}: nobody may drive from ${before.edge} to ${leg.edge}`);
    cost += way.passS;
    if (i < legs.length - 1) entryS += entrySeconds(edge, costs);
  });
  return { cost: cost + entryS, entryS };
}
