import type { LatLon } from '../../src/nav/geo/frame';
import {
  COORD_SCALE,
  EdgeFlag,
  NodeFlag,
  Oneway,
  RestrictionKind,
  RoadClass,
} from '../../src/nav/mapmatch/graph/graphFormat';
import { type Cell, dedent, findJunctions, type PictureScale, placeOn } from '../picture';
import { type RoadEdge, type RoadNetwork, writeGraph } from './writeGraph';

export interface DrawnOptions extends PictureScale {
  /**
   * What the roads are like, by the junctions along them: `{ ABC: 'primary oneway 60', BD: 'bridge' }`.
   * The words are a `RoadClass`, `EdgeFlag` names, "oneway" and a limit in km/h. A road that isn't in the
   * picture runs straight from junction to junction, at any angle.
   */
  roads?: Record<string, string>;
  /** `NodeFlag` names by junction: `{ B: 'signals' }`. */
  nodes?: Record<string, string>;
  /** Turn restrictions by the junctions passed: `{ ABD: 'no' }` forbids going from AB through B onto BD. */
  turns?: Record<string, keyof typeof RestrictionKind>;
  /** Level of the tile grid: 16 gives tiles of about 400 m, to spread a small picture over several. */
  zoom?: number;
}

export interface DrawnGraph {
  /** The road-graph file. */
  bytes: Uint8Array<ArrayBuffer>;
  /** The position of each junction. */
  at: Record<string, LatLon>;
  /** Graph id of a junction. */
  node(letter: string): number;
  /** Graph id of the edge between two neighbouring junctions, named in either order. */
  edge(ends: string): number;
}

/**
 * Makes a road-graph file from a picture:
 *
 *     drawnGraph(`
 *       A-----B-----C
 *             |    /
 *             D---+
 *     `, { roads: { ABC: 'primary 60' } })
 *
 * Capital letters and digits are junctions; `-`, `|`, `/` and `\` are roads, which run straight on to the
 * next junction and pass over any road they cross; `+` is a bend. An edge runs the way `roads` names it,
 * otherwise in alphabetical order. Roads are residential and two-way unless `roads` says otherwise.
 */
export function drawnGraph(picture: string, options: DrawnOptions = {}): DrawnGraph {
  const place = placeOn(options);
  const cells = dedent(picture);
  const junctions = findJunctions(cells);
  const letters = [...junctions.keys()];
  const lines = traceLines(cells, junctions);
  const network: RoadNetwork = { nodes: [], edges: [], restrictions: [] };

  for (const [letter, cell] of junctions) {
    const { lat, lon } = place(cell);
    const flags = flagsOf(options.nodes?.[letter] ?? '', NodeFlag);
    network.nodes.push({ lat: Math.round(lat / COORD_SCALE), lon: Math.round(lon / COORD_SCALE), flags });
  }

  const edges = new Map<string, number>();
  const addEdge = (ends: string, look: RoadLook, wayId: number) => {
    if (edges.has(sorted(ends))) throw new Error(`drawn graph: the road ${ends} is named twice`);
    const [from, to] = [...ends].map(letter => indexOf(letters, letter));
    const drawn = lines.get(ends) ?? lines.get(reversed(ends))?.toReversed() ?? [];
    const bends = drawn.map(place).flatMap(({ lon, lat }) => [lon / COORD_SCALE, lat / COORD_SCALE]);
    const [a, b] = [network.nodes[from], network.nodes[to]];
    const line = [a.lon, a.lat, ...bends.map(Math.round), b.lon, b.lat];
    edges.set(sorted(ends), network.edges.push({ from, to, ...look, wayId, line }) - 1);
  };
  let wayId = 0;
  for (const [road, words] of Object.entries(options.roads ?? {})) {
    wayId++;
    for (let i = 1; i < road.length; i++) addEdge(road.slice(i - 1, i + 1), lookOf(words), wayId);
  }
  for (const ends of lines.keys()) if (!edges.has(sorted(ends))) addEdge(sorted(ends), lookOf(''), ++wayId);

  const edgeIndex = (ends: string) => {
    const edge = edges.get(sorted(ends));
    if (edge === undefined) throw new Error(`drawn graph: no road joins ${ends.split('').join(' and ')}`);
    return edge;
  };
  for (const [path, kind] of Object.entries(options.turns ?? {})) {
    const [from, to] = [edgeIndex(path.slice(0, 2)), edgeIndex(path.slice(1))];
    network.restrictions.push({ kind: RestrictionKind[kind], from, via: indexOf(letters, path[1]), to });
  }

  const { bytes, nodeIds, edgeIds } = writeGraph(network, { osmDate: '2024-05-31', zoom: options.zoom });
  return {
    bytes,
    at: Object.fromEntries(
      network.nodes.map(({ lat, lon }, n) => [
        letters[n],
        { lat: lat * COORD_SCALE, lon: lon * COORD_SCALE },
      ]),
    ),
    node: letter => nodeIds[indexOf(letters, letter)],
    edge: ends => edgeIds[edgeIndex(ends)],
  };
}

type RoadLook = Pick<RoadEdge, 'cls' | 'oneway' | 'flags' | 'maxspeedKph'>;

/** Row and column step of each direction, with the character that a road in it is drawn with. */
const DIRECTIONS = [
  [0, 1, '-'],
  [1, 1, '\\'],
  [1, 0, '|'],
  [1, -1, '/'],
  [0, -1, '-'],
  [-1, -1, '\\'],
  [-1, 0, '|'],
  [-1, 1, '/'],
] as const;

/** The bends of each road in the picture, by its two ends. */
function traceLines(cells: string[], junctions: Map<string, Cell>): Map<string, Cell[]> {
  const lines = new Map<string, Cell[]>();
  // Every road is met at both of its ends but traced once.
  const traced = new Set<string>();
  for (const [letter, cell] of junctions) {
    for (let out = 0; out < DIRECTIONS.length; out++) {
      if (traced.has(`${letter}${out}`) || !leaves(cells, cell, out)) continue;
      const { end, arrived, bends } = follow(cells, cell, out);
      traced.add(`${end}${opposite(arrived)}`);
      const ends = letter + end;
      if (lines.has(ends) || lines.has(reversed(ends))) {
        throw new Error(`drawn graph: two roads join ${letter} and ${end}; put a junction on one of them`);
      }
      lines.set(ends, bends);
    }
  }
  return lines;
}

function follow(cells: string[], from: Cell, out: number): { end: string; arrived: number; bends: Cell[] } {
  const bends: Cell[] = [];
  let direction = out;
  let [row, column] = from;
  for (;;) {
    row += DIRECTIONS[direction][0];
    column += DIRECTIONS[direction][1];
    const mark = cells[row]?.[column] ?? ' ';
    if (/[A-Z0-9]/.test(mark)) return { end: mark, arrived: direction, bends };
    if (mark === '+') {
      bends.push([row, column]);
      const on = DIRECTIONS.flatMap((_, d) =>
        d !== opposite(direction) && leaves(cells, [row, column], d) ? [d] : [],
      );
      if (on.length !== 1) {
        throw new Error(`drawn graph: the bend at ${at(row, column)} joins ${on.length + 1} roads`);
      }
      direction = on[0];
    } else if (!'-|/\\'.includes(mark)) {
      throw new Error(
        `drawn graph: the road from ${cells[from[0]][from[1]]} ends at ${at(row, column)} in the open`,
      );
    }
  }
}

function leaves(cells: string[], [row, column]: Cell, direction: number): boolean {
  const [down, right, mark] = DIRECTIONS[direction];
  return cells[row + down]?.[column + right] === mark;
}

function opposite(direction: number): number {
  return (direction + 4) % 8;
}

function at(row: number, column: number): string {
  return `row ${row + 1}, column ${column + 1}`;
}

function lookOf(words: string): RoadLook {
  const look: RoadLook = {
    cls: RoadClass.residential,
    oneway: Oneway.none,
    flags: EdgeFlag.attributes,
    maxspeedKph: 0,
  };
  for (const word of words.split(' ').filter(Boolean)) {
    if (word in RoadClass) look.cls = RoadClass[word as keyof typeof RoadClass];
    else if (word === 'oneway') look.oneway = Oneway.forward;
    else if (/^\d+$/.test(word)) look.maxspeedKph = Number(word);
    else look.flags |= flagsOf(word, EdgeFlag);
  }
  return look;
}

function flagsOf(words: string, bits: Record<string, number>): number {
  return words.split(' ').reduce((flags, word) => {
    if (word && !(word in bits)) {
      throw new Error(`drawn graph: "${word}" is none of ${Object.keys(bits).join(', ')}`);
    }
    return word ? flags | bits[word] : flags;
  }, 0);
}

function indexOf(letters: string[], letter: string): number {
  const index = letters.indexOf(letter);
  if (index < 0) throw new Error(`drawn graph: there is no junction ${letter}`);
  return index;
}

function reversed(text: string): string {
  return [...text].reverse().join('');
}

function sorted(text: string): string {
  return [...text].sort().join('');
}
