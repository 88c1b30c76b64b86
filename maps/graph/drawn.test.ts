/*
 * Checks that a picture with its legend becomes the road-graph file it describes, and that
 * mistakes in a picture are reported. One drawn graph is written once and decoded by decodeGraph,
 * which doesn't use the app's reader, and the first group of tests looks at that result without
 * changing it. readBack turns the file's ids into the picture's letters, so edges are named by
 * their two ends in the direction they run.
 */
import { describe, expect, it } from 'vitest';
import { haversineM } from '../../src/nav/geo/geodesy';
import {
  EdgeFlag,
  NodeFlag,
  Oneway,
  RestrictionKind,
  RoadClass,
  tileXY,
} from '../../src/nav/mapmatch/graph/graphFormat';
import { type DecodedEdge, decodeGraph } from './decodeGraph';
import { type DrawnGraph, drawnGraph } from './drawn';

/** The written file, with its junctions called by their letters again. */
function readBack(drawn: DrawnGraph) {
  const graph = decodeGraph(drawn.bytes);
  // Positions are matched as text with six decimals, because the two sides reach their degrees by
  // different arithmetic and may differ in the last bits.
  const letters = new Map(
    Object.entries(drawn.at).map(([letter, { lat, lon }]) => [`${lat.toFixed(6)} ${lon.toFixed(6)}`, letter]),
  );
  const letterOf = (node: string) => {
    const { lat, lon } = graph.nodes.get(node)!;
    return letters.get(`${lat.toFixed(6)} ${lon.toFixed(6)}`)!;
  };
  const endsOf = (edge: string) => {
    const { from, to } = graph.edges.get(edge)!;
    return letterOf(from) + letterOf(to);
  };
  const edges = new Map<string, DecodedEdge>();
  for (const [id, edge] of graph.edges) edges.set(endsOf(id), edge);
  return { graph, edges, letterOf, endsOf };
}

describe('a drawn road graph', () => {
  // EF passes straight over BD and CD without a junction. CD bends at the plus sign. DF isn't
  // drawn and comes from the legend alone.
  const drawn = drawnGraph(
    `
      A-----B-----C
            |    /
      E-----|---/-F
            |  /
            D-+
    `,
    {
      roads: { CBA: 'primary oneway 60', EF: 'bridge', DF: 'service private' },
      nodes: { B: 'signals', A: 'boundary' },
      turns: { CBD: 'no' },
      zoom: 17,
    },
  );
  const { graph, edges, letterOf, endsOf } = readBack(drawn);

  it('has the roads of the picture and those of the legend, each in its direction', () => {
    // CBA gives CB and BA, against the alphabet, because the legend names it that way. BD and CD
    // aren't in the legend and run alphabetically.
    expect([...edges.keys()].sort()).toEqual(['BA', 'BD', 'CB', 'CD', 'DF', 'EF']);
    expect(edges.get('CB')).toMatchObject({
      cls: RoadClass.primary,
      oneway: Oneway.forward,
      maxspeedKph: 60,
      wayId: edges.get('BA')!.wayId,
    });
    // Drawn roads start with the attributes bit, so it stands beside the flag that was asked for.
    expect(edges.get('EF')!.flags).toBe(EdgeFlag.attributes | EdgeFlag.bridge);
    expect(edges.get('DF')).toMatchObject({ cls: RoadClass.service });
    expect(edges.get('BD')).toMatchObject({
      cls: RoadClass.residential,
      oneway: Oneway.none,
      maxspeedKph: 0,
    });
  });

  it('draws lines to scale, from one junction to the other and round their bends', () => {
    expect(edges.get('BA')!.lengthM).toBeCloseTo(60, 0);
    // A cell is 10 m here. From C the road takes four diagonal steps to the bend, 40 times the
    // root of 2, and then two level ones to D: about 76.6 m in all.
    expect(edges.get('CD')!.lengthM).toBeCloseTo(20 + 40 * Math.SQRT2, 0);
    for (const [ends, { line, lengthM }] of edges) {
      const points = line.map(([lon, lat]) => ({ lon, lat }));
      const ofLine = points.slice(1).reduce((sum, p, i) => sum + haversineM(points[i], p), 0);
      // The stored length must agree with the stored line to within half a millimetre, bends
      // included.
      expect(lengthM).toBeCloseTo(ofLine, 3);
      expect(haversineM(points[0], drawn.at[ends[0]])).toBeLessThan(0.01);
      expect(haversineM(points.at(-1)!, drawn.at[ends[1]])).toBeLessThan(0.01);
    }
  });

  it('lets every junction find its roads, and keeps what is marked there', () => {
    const found = new Map<string, string[]>();
    for (const [id, node] of graph.nodes) {
      // Follows each reference back: the edge must name this node at the very end that the
      // reference claims.
      for (const { edge, end } of node.ends) expect(graph.edges.get(edge)![end]).toBe(id);
      found.set(letterOf(id), node.ends.map(({ edge }) => endsOf(edge)).sort());
    }
    expect(found.get('B')).toEqual(['BA', 'BD', 'CB']);
    expect(found.get('D')).toEqual(['BD', 'CD', 'DF']);
    const flags = Object.fromEntries([...graph.nodes].map(([id, node]) => [letterOf(id), node.flags]));
    // E has a single road and is marked as a dead end, though the legend doesn't ask for it. A has
    // a single road too, but is marked as boundary and not as a dead end.
    expect(flags).toEqual({
      A: NodeFlag.boundary,
      B: NodeFlag.signals,
      C: 0,
      D: 0,
      E: NodeFlag.deadEnd,
      F: 0,
    });
    expect(
      graph.restrictions.map(r => ({ ...r, via: letterOf(r.via), from: endsOf(r.from), to: endsOf(r.to) })),
    ).toEqual([{ kind: RestrictionKind.no, via: 'B', from: 'CB', to: 'BD' }]);
  });

  it('lists each edge in exactly the tiles that its line passes through', () => {
    const passed = new Set<string>();
    for (const [id, { line }] of graph.edges) {
      for (let i = 1; i < line.length; i++) {
        // Walks along each piece of line in 1000 steps, at most about 12 cm each for the 120 m of
        // EF, and notes the tile of every point, both ends included.
        for (let step = 0; step <= 1000; step++) {
          const [lon, lat] = [0, 1].map(k => line[i - 1][k] + ((line[i][k] - line[i - 1][k]) * step) / 1000);
          const [x, y] = tileXY(lon, lat, graph.zoom);
          passed.add(`${id} in ${Math.floor(x)}/${Math.floor(y)}`);
        }
      }
    }
    const listed = [...graph.crossing].flatMap(([tile, ids]) => ids.map(id => `${id} in ${tile}`));
    // With a single tile the comparison below would prove little; zoom 17 is there to spread the
    // picture over several.
    expect(graph.crossing.size).toBeGreaterThan(1);
    expect(listed.sort()).toEqual([...passed].sort());
  });

  it('names junctions and edges by their graph ids', () => {
    // An id is the tile number times 65536 plus the index in the tile: 131075 is "2:3".
    const name = (id: number) => `${Math.floor(id / 65536)}:${id % 65536}`;
    expect(letterOf(name(drawn.node('F')))).toBe('F');
    // The edge is asked for as AB but runs from B to A, since either order finds it.
    expect(endsOf(name(drawn.edge('AB')))).toBe('BA');
  });
});

describe('a picture with a mistake', () => {
  // The messages are matched in part. In the first case the dashes fill columns 2 to 4, so the
  // road meets a blank at column 5. A misspelt class is looked up among the flags last, which is
  // why the message lists flag names.
  it.each([
    ['A--- B', {}, 'the road from A ends at row 1, column 5 in the open'],
    ['A---A', {}, 'there are two junctions A'],
    ['A---B', { roads: { AC: 'primary' } }, 'there is no junction C'],
    ['A---B', { roads: { AB: 'primry' } }, '"primry" is none of link, roundabout'],
    ['A---B', { roads: { AB: 'primary', BA: '50' } }, 'the road BA is named twice'],
    ['A---B  C', { turns: { ABC: 'no' as const } }, 'no road joins B and C'],
  ])('%s is refused', (picture, options, message) => {
    expect(() => drawnGraph(picture, options)).toThrow(message);
  });
});
