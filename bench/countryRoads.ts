import { type RoadEdge, type RoadNetwork, writeGraph } from '../maps/graph/writeGraph';
import { LocalFrame } from '../src/nav/geo/frame';
import { COORD_SCALE, EdgeFlag, NodeFlag, Oneway, RoadClass } from '../src/nav/mapmatch/graph/graphFormat';
import { Rng } from '../src/nav/mapmatch/particles/rng';

const WIDTH_KM = 800;
const HEIGHT_KM = 500;
/** Country roads run on a lattice of this width, bent and with gaps; a town fills cells of it with streets. */
const CELL_M = 1250;
const STREETS = 8;
const TOWNS = 1250;

/** Every so many lines of the lattice one of that class; a highway every 80 km. */
const LINES = [
  [64, RoadClass.trunk],
  [32, RoadClass.primary],
  [8, RoadClass.secondary],
  [4, RoadClass.tertiary],
] as const;

/**
 * The roads of an invented country of the size of Ukraine west of the Dnipro: one and a half million edges in towns
 * of all sizes, joined by roads of all classes, with rivers that few roads cross.
 */
export function inventRoads(seed: number): { bytes: Uint8Array<ArrayBuffer>; edges: number } {
  const random = new Rng(seed);
  const columns = Math.round((WIDTH_KM * 1000) / CELL_M);
  const rows = Math.round((HEIGHT_KM * 1000) / CELL_M);
  const isTown = townCells(random, columns, rows);
  const inTown = (column: number, row: number) => isTown[row * columns + column] === 1;
  const frame = new LocalFrame({ lat: 49, lon: 30 });
  const network: RoadNetwork = { nodes: [], edges: [], restrictions: [] };

  const nodes = new Map<number, number>();
  /** The node at a place counted in streets. */
  const nodeAt = (x: number, y: number): number => {
    const key = y * (columns + 1) * STREETS + x;
    const known = nodes.get(key);
    if (known !== undefined) return known;
    const isMainCrossing = x % (4 * STREETS) === 0 && y % (4 * STREETS) === 0;
    const place = bent(x, y, random);
    const { lat, lon } = frame.toCoordinate(place.e, place.n);
    const node = { lat: Math.round(lat / COORD_SCALE), lon: Math.round(lon / COORD_SCALE) };
    nodes.set(key, network.nodes.push({ ...node, flags: isMainCrossing ? NodeFlag.signals : 0 }) - 1);
    return network.nodes.length - 1;
  };
  const join = (from: number, to: number, cls: RoadClass, town: boolean) => {
    const [a, b] = [network.nodes[from], network.nodes[to]];
    const line = [a.lon, a.lat];
    for (const t of town ? [] : [0.25, 0.5, 0.75]) {
      const off = 2000 * (random.uniform() - 0.5);
      line.push(Math.round(a.lon + t * (b.lon - a.lon) + off), Math.round(a.lat + t * (b.lat - a.lat) + off));
    }
    line.push(b.lon, b.lat);
    const isOneway = town && cls > RoadClass.tertiary && random.uniform() < 0.15;
    const edge: RoadEdge = {
      from,
      to,
      cls,
      oneway: isOneway ? Oneway.forward : Oneway.none,
      flags: EdgeFlag.attributes | (town ? EdgeFlag.urban : 0),
      maxspeedKph: 0,
      wayId: network.edges.length,
      line,
    };
    network.edges.push(edge);
  };

  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const [x, y] = [column * STREETS, row * STREETS];
      // A cell draws its west and its south side, in streets where there is a town on either hand.
      for (const side of ['west', 'south'] as const) {
        const [line, along] = side === 'west' ? [column, row] : [row, column];
        const cls = classAt(line, along);
        const [dx, dy] = side === 'west' ? [0, 1] : [1, 0];
        const town = inTown(column, row) || inTown(column - dy, row - dx);
        const isGap = cls === RoadClass.unclassified && random.uniform() < 0.35;
        if (town) {
          for (let i = 0; i < STREETS; i++) {
            join(nodeAt(x + i * dx, y + i * dy), nodeAt(x + (i + 1) * dx, y + (i + 1) * dy), cls, true);
          }
        } else if (!isGap && !(cls > RoadClass.secondary && crossesRiver(column, row, side))) {
          join(nodeAt(x, y), nodeAt(x + STREETS * dx, y + STREETS * dy), cls, false);
        }
      }
      if (!inTown(column, row)) continue;
      for (let street = 1; street < STREETS; street++) {
        const cls = street === STREETS / 2 ? RoadClass.tertiary : RoadClass.residential;
        for (let i = 0; i < STREETS; i++) {
          if (cls === RoadClass.tertiary || random.uniform() > 0.1) {
            join(nodeAt(x + street, y + i), nodeAt(x + street, y + i + 1), cls, true);
          }
          if (cls === RoadClass.tertiary || random.uniform() > 0.1) {
            join(nodeAt(x + i, y + street), nodeAt(x + i + 1, y + street), cls, true);
          }
        }
      }
    }
  }
  return { bytes: writeGraph(network, { osmDate: '2024-05-31' }).bytes, edges: network.edges.length };
}

/** Which cells of the lattice are built up: few large cities, many villages of one cell. */
function townCells(random: Rng, columns: number, rows: number): Uint8Array {
  const cells = new Uint8Array(columns * rows);
  for (let town = 0; town < TOWNS; town++) {
    const size = Math.ceil(29 / Math.sqrt(town + 1));
    const [column, row] = [random.index(columns - size), random.index(rows - size)];
    for (let r = 0; r < size; r++)
      cells.fill(1, (row + r) * columns + column, (row + r) * columns + column + size);
  }
  return cells;
}

/** The class of a line of the lattice at some place: a third of each main road was never finished. */
function classAt(line: number, along: number): RoadClass {
  const cls = LINES.find(([every]) => line % every === 0)?.[1] ?? RoadClass.unclassified;
  const stretch = new Rng(1000 * line + Math.floor(along / 20));
  return cls <= RoadClass.primary && stretch.uniform() < 0.35 ? RoadClass.tertiary : cls;
}

function crossesRiver(column: number, row: number, side: 'west' | 'south'): boolean {
  return side === 'south' && column % 96 === 48 && row % 200 > 20;
}

/** Where a place of the lattice lies once its lines wind as roads do. */
function bent(x: number, y: number, random: Rng): { e: number; n: number } {
  const street = CELL_M / STREETS;
  const [e, n] = [x * street - WIDTH_KM * 500, y * street - HEIGHT_KM * 500];
  const jitter = () => (random.uniform() - 0.5) * 0.4 * street;
  return {
    e: e + 6000 * Math.sin(n / 13_000) + 900 * Math.sin(n / 3100 + e / 9000) + jitter(),
    n: n + 6000 * Math.sin(e / 15_000) + 900 * Math.sin(e / 2900 + n / 8000) + jitter(),
  };
}
