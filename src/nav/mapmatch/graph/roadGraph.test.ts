/*
 * Checks the tiled road graph on small maps drawn as text, which `drawnGraph` turns into the bytes
 * of a graph file. Most cases open those bytes through `open` and compare what the graph answers
 * with an independent measurement, with turns read off the drawing, or with the graph's own load
 * counts. The last group overwrites single words of a file and expects the message of the refusal.
 * Names such as `AB` stand for the road between two letters, and `drawn.edge` turns them into
 * graph ids.
 */
import { describe, expect, it, vi } from 'vitest';
import { decodeGraph } from '../../../../maps/graph/decodeGraph';
import { type DrawnGraph, type DrawnOptions, drawnGraph } from '../../../../maps/graph/drawn';
import { deg } from '../../geo/angle';
import { LocalFrame } from '../../geo/frame';
import { Rng } from '../particles/rng';
import { memorySource } from './byteSource';
import { closestPoint, endHeading, geometryLength, startHeading } from './edge';
import { TiledRoadGraph } from './roadGraph';

const KYIV = { lat: 50.45, lon: 30.52 };

/**
 * Each call builds a new graph, so one case's cached tiles and load counts don't reach another.
 */
function open(bytes: Uint8Array, options?: { cacheTiles?: number }) {
  return new TiledRoadGraph(memorySource(bytes), new LocalFrame(KYIV), options);
}

/**
 * A doubled backslash is one character of the string, so those rows look a column too wide here
 * though they line up when drawn.
 */
const TOWN = `
  A-------B-----------C-----------------D
  |       |          /|                 |
  |       |     +---+ |        E--------F
  |       |     |     |        |        |
  G-------H-----I-----J--------K---+    |
   \\      |     |     |            |    |
    \\     |     |     L------------M----N
     +----O-----P-----Q                 |
                                        |
  R-------------------------------------S
`;

describe('edgesNear', () => {
  it('agrees with measuring every road of the file', () => {
    const { bytes } = drawnGraph(TOWN, { metres: 40, zoom: 16 });
    const graph = open(bytes);
    const plain = decodeGraph(bytes);
    expect(plain.crossing.size).toBeGreaterThan(8);
    const distance = (id: string, e: number, n: number) => {
      // The line goes through the graph's own frame, so that both sides of the comparison are in
      // the same metres.
      const line = plain.edges.get(id)!.line.map(([lon, lat]) => graph.frame.toEnu({ lon, lat }));
      // `slice(1)` shifts the index by one, so `line[i]` is the vertex before `b`.
      return Math.min(...line.slice(1).map((b, i) => distanceToSegment([e, n], line[i], b)));
    };
    const random = new Rng(7);
    for (let k = 0; k < 300; k++) {
      const [e, n] = [random.uniform() * 1600, random.uniform() * -400];
      // Squaring favours small circles: a draw of 0.5 gives 75 m, not 150.
      const radius = 300 * random.uniform() ** 2;
      const expected = [...plain.edges.keys()].map(id => [id, distance(id, e, n)] as const);
      const near = graph.edgesNear(e, n, radius);
      // Takes a graph id apart into the decoder's `tile:index` key: 131075 becomes `2:3`. Both
      // lists are sorted as text, since here only membership counts.
      expect(near.map(({ edge }) => `${Math.floor(edge.id / 65536)}:${edge.id % 65536}`).sort()).toEqual(
        expected.flatMap(([id, away]) => (away <= radius ? [id] : [])).sort(),
      );
      const distances = near.map(({ distanceM }) => distanceM);
      // `toSorted` copies. An in-place `sort` would reorder `distances` itself, and the check
      // could not fail.
      expect(distances).toEqual(distances.toSorted((a, b) => a - b));
      for (const point of near) {
        expect(point.distanceM).toBeCloseTo(Math.hypot(point.e - e, point.n - n), 6);
      }
    }
  });
});

function distanceToSegment(p: number[], a: number[], b: number[]): number {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  // Place of the foot point along the line, 0 at `a` and 1 at `b`; clamping moves it to the nearer
  // end. The two points must differ, or 0 / 0 makes the distance NaN.
  const t = ((p[0] - a[0]) * dx + (p[1] - a[1]) * dy) / (dx * dx + dy * dy);
  const clamped = Math.min(1, Math.max(0, t));
  return Math.hypot(p[0] - a[0] - clamped * dx, p[1] - a[1] - clamped * dy);
}

describe('exits', () => {
  const crossroads = `
          C
          |
    A-----B-----D
          |
          E
  `;

  function exitsOf(options: DrawnOptions, arriving = 'AB') {
    const drawn = drawnGraph(crossroads, options);
    const graph = open(drawn.bytes);
    const edge = graph.edge(drawn.edge(arriving));
    // Always towards B, whichever way the road was drawn.
    const dir = edge.to === drawn.node('B') ? 1 : -1;
    const exits = graph.exits(edge.id, dir).map(exit => [nameOf(drawn, exit.edge), exit] as const);
    return Object.fromEntries(exits);
  }

  function nameOf(drawn: DrawnGraph, id: number): string {
    return ['AB', 'BC', 'BD', 'BE'].find(ends => drawn.edge(ends) === id)!;
  }

  it('measures turns to the right, whichever way the edges were drawn', () => {
    // The second set names every road from its other end, so arrival and departure must take the
    // opposite headings and still give the same turns.
    for (const roads of [undefined, { BA: '', CB: '', DB: '', EB: '' }]) {
      const exits = exitsOf({ roads });
      expect(deg(exits.BD.turnRad)).toBeCloseTo(0, 3);
      // Headings run clockwise from north: arriving eastwards at 90° and leaving southwards at
      // 180° is +90°, a right turn.
      expect(deg(exits.BE.turnRad)).toBeCloseTo(90, 3);
      expect(deg(exits.BC.turnRad)).toBeCloseTo(-90, 3);
      // A half turn may come out with either sign after rounding, so only its size is checked.
      expect(deg(Math.abs(exits.AB.turnRad))).toBeCloseTo(180, 3);
      expect(exits.AB.uTurn).toBe(true);
      expect(exits.BD.uTurn).toBe(false);
    }
  });

  it('marks the ways that are against a one-way', () => {
    // `CB` runs towards the junction, so leaving for C goes against it, as does turning back along
    // `AB`. Leaving along `BD` follows its direction.
    const exits = exitsOf({ roads: { CB: 'oneway', BD: 'oneway', AB: 'oneway' } });
    expect(
      Object.keys(exits)
        .filter(ends => exits[ends].againstOneway)
        .sort(),
    ).toEqual(['AB', 'BC']);
  });

  // `ABC` is the turn from A through B to C. The last column lists, in sorted order, the roads
  // closed to that arrival.
  it.each([
    ['a ban closes its own way', { ABC: 'no' as const }, 'AB', ['BC']],
    ['an order closes all others, turning back included', { ABD: 'only' as const }, 'AB', ['AB', 'BC', 'BE']],
    ['two orders leave two ways', { ABD: 'only' as const, ABE: 'only' as const }, 'AB', ['AB', 'BC']],
    ['an order outdoes a ban', { ABD: 'only' as const, ABC: 'no' as const }, 'AB', ['AB', 'BC', 'BE']],
    ['other arrivals are free', { ABD: 'only' as const, ABC: 'no' as const }, 'BC', []],
  ])('%s', (_, turns, arriving, closed) => {
    const exits = exitsOf({ turns }, arriving);
    expect(
      Object.keys(exits)
        .filter(ends => exits[ends].restricted)
        .sort(),
    ).toEqual(closed);
  });

  it('leaves only the way back at a dead end', () => {
    const drawn = drawnGraph(crossroads);
    const exits = open(drawn.bytes).exits(drawn.edge('BD'), 1);
    expect(exits).toMatchObject([{ edge: drawn.edge('BD'), dir: -1, uTurn: true }]);
  });
});

describe('a road edge', () => {
  const drawn = drawnGraph(TOWN, { metres: 40, zoom: 16 });

  it('measures the same before and after its line was decoded', () => {
    for (const ends of ['CI', 'GO', 'KM', 'AB']) {
      // Two graphs, since one graph would hand out the same record twice and decoding one would
      // decode the other.
      const measured = open(drawn.bytes).edge(drawn.edge(ends));
      const decoded = open(drawn.bytes).edge(drawn.edge(ends));
      expect(decoded.cum.length).toBeGreaterThan(1);
      expect(geometryLength(measured)).toBe(decoded.cum.at(-1));
      expect(geometryLength(decoded)).toBe(decoded.cum.at(-1));
      // A copy without the remembered headings, so that they are worked out from the line.
      const bare = { xy: decoded.xy, cum: decoded.cum };
      expect([startHeading(measured), endHeading(measured)]).toEqual([startHeading(bare), endHeading(bare)]);
    }
  });

  it('stays in the frame it was made in; the next one is in the new frame', () => {
    const graph = open(drawn.bytes);
    const id = drawn.edge('AB');
    const old = graph.edge(id);
    expect(graph.edge(id)).toBe(old);
    graph.setFrame(new LocalFrame({ lat: 50.45, lon: 30.52 - 0.01 }));
    const moved = graph.edge(id);
    // The origin moved 0.01° west, so the same vertex lies further east by what 0.01° measures.
    // The old record must have kept its numbers, or the difference would be zero.
    expect(moved.xy[0] - old.xy[0]).toBeCloseTo(new LocalFrame(KYIV).east(30.53), 3);
  });

  it('has a nearest point with a heading even where two of its vertices are one', () => {
    // The first stretch has no length, so the heading at its start must come from the next one,
    // which runs north. Both points are 3-4-5 triangles away from an end of the line.
    const edge = { xy: [0, 0, 0, 0, 0, 50, 30, 50], cum: [0, 0, 50, 80] };
    expect(closestPoint(edge, -4, -3)).toMatchObject({ distanceM: 5, alongM: 0, headingRad: 0 });
    expect(closestPoint(edge, 33, 54)).toMatchObject({ distanceM: 5, alongM: 80, headingRad: Math.PI / 2 });
  });
});

describe('the tiles in memory', () => {
  const { bytes } = drawnGraph(TOWN, { metres: 40, zoom: 17 });

  it('are those used last and the pinned ones; each is read once while it stays', () => {
    const graph = open(bytes, { cacheTiles: 8 });
    const tiles = graph.tilesInBounds(-180, -80, 180, 80);
    expect(tiles.length).toBeGreaterThan(20);
    // Read first, this tile would be the first to go if it weren't pinned.
    graph.pin([tiles[0]]);
    for (const t of tiles.slice(0, 9)) graph.tile(t);
    // Tiles 1 and 2 have gone: the pinned one and the last six, 3 to 8, make seven.
    expect(graph.stats).toMatchObject({ tileLoads: 9, cachedTiles: 7 });
    for (const t of [tiles[0], ...tiles.slice(3, 9)]) graph.tile(t);
    expect(graph.stats.tileLoads).toBe(9);
    graph.tile(tiles[1]);
    expect(graph.stats.tileLoads).toBe(10);
  });

  it('are read in runs for their junctions, which stay until the graph is trimmed', () => {
    const drawn = drawnGraph(TOWN, { metres: 40, zoom: 17 });
    const source = memorySource(drawn.bytes);
    const read = vi.spyOn(source, 'read');
    // Two tiles are too few for these roads, so a second look without loads shows that junctions
    // are kept apart from the tile cache.
    const graph = new TiledRoadGraph(source, new LocalFrame(KYIV), { cacheTiles: 2 });
    const edges = ['AB', 'CI', 'GO', 'MN', 'RS'].map(drawn.edge);
    const look = () => edges.map(edge => graph.exits(edge, 1));
    const exits = look();
    const { tileLoads } = graph.stats;
    expect(tileLoads).toBeGreaterThan(2 * read.mock.calls.length);
    expect(look()).toEqual(exits);
    expect(graph.stats.tileLoads).toBe(tileLoads);
    graph.trim(0);
    expect(look()).toEqual(exits);
    expect(graph.stats.tileLoads).toBeGreaterThan(tileLoads);
  });

  it('that hold nothing are missing without a read', () => {
    const graph = open(bytes);
    // Tiles count from 0, so this is the first number past the grid.
    const empty = graph.info.nx * graph.info.ny;
    expect(graph.tile(-1) ?? graph.tile(empty)).toBeUndefined();
    expect(() => graph.edge(empty * 65536)).toThrow(new RangeError(`empty or missing tile ${empty}`));
    expect(graph.stats.tileLoads).toBe(0);
  });
});

describe('a damaged file', () => {
  const { bytes } = drawnGraph('A---B---C', { metres: 40 });
  const dataAt = new DataView(bytes.buffer).getUint32(36, true);
  const nodes = new DataView(bytes.buffer).getUint32(dataAt, true);
  const refs = new DataView(bytes.buffer).getUint32(dataAt + 4, true);
  // Skips the 24-byte tile header, then 16 bytes a node and 8 a ref: with 3 nodes and 4 refs, the
  // edges would begin 104 bytes into the block.
  const firstEdge = dataAt + 24 + 16 * nodes + 8 * refs;

  it.each<[string, number, number, string]>([
    ['another format', 4, 2 | (13 << 16), 'not a format-1 road graph (magic "VIVA", format 2)'],
    ['another magic', 0, 0, 'not a format-1 road graph (magic "\\u0000\\u0000\\u0000\\u0000", format 1)'],
    ['a grid larger than the file', 16, 0xffffffff, 'directory of 4294967295 × 1 tiles needs'],
    ['a tile beyond the end', 68, 1 << 30, 'the file at'],
    ['more edges than fit the tile', dataAt + 8, 1 << 30, 'tile 0: records need'],
    ['a line beyond the vertices', firstEdge + 20, 1 << 30, 'tile 0: edge 0 names vertex'],
    ['a junction whose roads are not there', dataAt + 24 + 8, 99, 'names ref 99 of'],
  ])('is refused: %s', (_, offset, value, message) => {
    const damaged = bytes.slice();
    new DataView(damaged.buffer).setUint32(offset, value, true);
    // Damage shows at different stages: on opening, on reading a tile, or on following a node's
    // refs. Tile 0's node ids equal their indexes, so the loop can count them directly.
    const use = () => {
      const graph = open(damaged);
      graph.edgesNear(0, 0, 100);
      for (let node = 0; node < nodes; node++) graph.node(node).edges;
    };
    // A string matches any part of the message, so the table may give only a piece of it.
    expect(use).toThrow(message);
  });
});
