/*
 * Holds the town in memory against the same roads written as a map file and read back: exits at
 * junctions and maneuvers on random routes have to agree, apart from rounding. The remaining tests
 * pin down one known route, a failed one, the drawn streets and the places where ways are cut into
 * edges.
 */
import { describe, expect, it } from 'vitest';
import { writeGraph } from '../../../../maps/graph/writeGraph';
import { rad } from '../../../nav/geo/angle';
import { memorySource } from '../../../nav/mapmatch/graph/byteSource';
import { COORD_SCALE, RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { routeManeuvers } from '../../../services/routing/search/maneuvers';
import { planRoute } from '../../../services/routing/search/routeSearch';
import { CAR, H, PLACES, plan, roads, toCoordinate, townFrame, townGraph, W } from './lessonTown';
import { MemoryRoadGraph } from './memoryRoadGraph';

/** The town as a map region would bring it. */
function townFile() {
  // The file keeps coordinates as whole numbers of `COORD_SCALE` degrees, so positions shift
  // slightly and later comparisons need a tolerance.
  const micro = (degrees: number) => Math.round(degrees / COORD_SCALE);
  const { bytes, edgeIds } = writeGraph(
    {
      nodes: townGraph.nodes.map(({ lat, lon }) => ({ lat: micro(lat), lon: micro(lon), flags: 0 })),
      edges: townGraph.edges.map(edge => ({ ...edge, line: Array.from(edge.lonLat, micro) })),
      restrictions: [],
    },
    { osmDate: '2024-05-31' },
  );
  // `edgeIds` is indexed by the town's edge id and gives the id of the same edge in the file.
  return { graph: new TiledRoadGraph(memorySource(bytes), townFrame), edgeIds };
}

describe('the town in memory is the town as a file', () => {
  const { graph: file, edgeIds } = townFile();

  it('at each junction', () => {
    for (const { id } of townGraph.edges) {
      for (const dir of [1, -1]) {
        // Ids are translated to the file's before comparing. The lists must also agree in order,
        // not just in content.
        const exits = townGraph.exits(id, dir).map(exit => ({
          ...exit,
          edge: edgeIds[exit.edge],
          turnRad: expect.closeTo(exit.turnRad, 3),
        }));
        expect(file.exits(edgeIds[id], dir)).toEqual(exits);
      }
    }
  });

  it.each([1, 2, 3])('on a hundred routes, seed %i', seed => {
    const rng = new Rng(seed);
    const anywhere = () => ({ x: W * rng.uniform(), y: H * rng.uniform() });
    for (let routes = 0; routes < 100; routes++) {
      const [from, to, headingDeg] = [anywhere(), anywhere(), 360 * rng.uniform()];
      const { snapshot } = plan(from, to, headingDeg, 1);
      const start = { ...toCoordinate(from), headingRad: rad(headingDeg) };
      const expected = planRoute(file, townFrame, start, toCoordinate(to));
      // A route that fails in the file ends the test, since there would be no maneuvers to
      // compare.
      if (expected.status === 'failed') throw new Error(expected.reason);
      // The file measures its roads on the globe, the town in the plane.
      const told = routeManeuvers(file, expected.plan);
      // Precision -1 allows a difference of less than 5 metres. The number of maneuvers has to
      // match too.
      expect(snapshot.maneuvers).toMatchObject(
        told.map(({ kind, atM }) => ({ kind, atM: expect.closeTo(atM, -1) })),
      );
    }
  });
});

it('plans from the car to the work place: up the street and to the left', () => {
  const { snapshot, path } = plan(CAR, PLACES[1].at, 0, 4);
  expect(path).toMatch(/^M100.0 470.0 L100.0 /);
  expect(snapshot).toMatchObject({ status: 'active', planId: 4, stops: [] });
  expect(snapshot.maneuvers!.map(({ kind }) => kind)).toEqual(['depart', 'left', 'arrive']);
  // At 5 metres per unit this is 45 km to the east, while the streets end at x = 368.
  expect(plan(CAR, { x: 9000, y: 0 }, 0, 1)).toMatchObject({
    snapshot: { status: 'failed', failure: 'no-road-at-destination' },
    path: '',
  });
});

it('draws the streets that it plans on', () => {
  // Streets run 10 units past the drawing of 358 by 520, hence -10, 530 and 368.
  expect(roads(RoadClass.primary)).toBe('M100 -10 V530 M-10 320 H368');
});

it('cuts ways where they meet, and only there', () => {
  const at = (x: number, y: number) => toCoordinate({ x, y });
  // The loop comes back to its first point, but a point that only one way visits is no place to
  // cut.
  const loop = [at(0, 0), at(10, 0), at(10, 10), at(0, 0)];
  const passing = [at(10, -10), at(10, 0), at(20, 0)];
  const cls = RoadClass.service;
  // Each edge as its pair of node ids, which are given out in the order in which ends are first
  // met.
  const ends = (...ways: (typeof loop)[]) =>
    new MemoryRoadGraph(
      townFrame,
      ways.map(points => ({ points, cls })),
    ).edges.map(({ from, to }) => [from, to]);
  expect(ends(loop)).toEqual([[0, 0]]);
  // The shared point (10, 0) becomes node 1 and cuts both ways: the loop into 0 to 1 and 1 to 0,
  // the passing way into 2 to 1 and 1 to 3.
  expect(ends(loop, passing)).toEqual([
    [0, 1],
    [1, 0],
    [2, 1],
    [1, 3],
  ]);
});
