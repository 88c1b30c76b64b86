import { expect, it } from 'vitest';
import { type DrawnGraph, drawnGraph } from '../../../maps/graph/drawn';
import { LocalFrame } from '../geo/frame';
import { memorySource } from '../mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../mapmatch/graph/roadGraph';
import { edgeAhead, roadAhead, routeNext, startsFrom } from './roadAhead';

const TOWN = drawnGraph(
  `
            D
            |
  A----B----C----E
       |    |
       F    G----H
  `,
  // The road from A turns right at C; the two streets at C are others.
  { metres: 20, roads: { ABCG: 'secondary', GH: 'service minorService' } },
);
const graphOf = ({ bytes, at }: DrawnGraph) => new TiledRoadGraph(memorySource(bytes), new LocalFrame(at.A));

function ends(graph: TiledRoadGraph, drawn: DrawnGraph, edges: readonly { edge: number }[]): string[] {
  const letter = (node: number) => Object.keys(drawn.at).find(name => drawn.node(name) === node);
  return edges.map(({ edge }) => `${letter(graph.edge(edge).from)}${letter(graph.edge(edge).to)}`);
}

it('goes straight on, stays on a road that bends, and turns off only with the route', () => {
  const graph = graphOf(TOWN);
  const start = { edge: TOWN.edge('AB'), dir: 1, alongM: 30 };
  const pieces = roadAhead(graph, start, 1000);
  expect(ends(graph, TOWN, pieces)).toEqual(['AB', 'BC', 'CG', 'CE', 'GH']);
  expect(pieces.map(({ startM }) => Math.round(startM))).toEqual([0, 70, 170, 170, 210]);
  expect(ends(graph, TOWN, roadAhead(graph, start, 160))).toEqual(['AB', 'BC']);

  const route = ['AB', 'BC', 'CD'].map(way => ({ edge: TOWN.edge(way), dir: 1 }));
  expect(ends(graph, TOWN, roadAhead(graph, start, 1000, routeNext(route)))).toEqual(['AB', 'BC', 'CD']);
});

it('looks no farther than the first junction with a choice when the car must be there', () => {
  const road = drawnGraph('A--B--C--D--E\n         |\n         F', { metres: 10 });
  const graph = graphOf(road);
  const from = { edge: road.edge('AB'), dir: 1, alongM: 10 };
  const reached = (distanceM: number) => ends(graph, road, [{ edge: edgeAhead(graph, from, distanceM).id }]);
  expect([15, 25, 55, 500].flatMap(reached)).toEqual(['AB', 'BC', 'CD', 'CD']);
});

it('starts from the few places that make up the car', () => {
  const shares = (weights: number[]) =>
    startsFrom([
      { edge: null, weight: 0 },
      ...weights.map((weight, edge) => ({ edge, dir: 1, alongM: 0, weight })),
    ]).map(({ weight }) => weight);
  expect(shares([0.6, 0.3, 0.05, 0.05])).toHaveLength(3);
  expect(shares([1, 1, 1, 1, 1])).toEqual([0.2, 0.2, 0.2, 0.2]);
  expect(startsFrom([{ edge: null, weight: 1 }])).toEqual([]);
});
