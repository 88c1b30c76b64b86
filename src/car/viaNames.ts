import { RAD_PER_DEG } from '../nav/geo/angle';
import { DEGREE_M, type LatLon } from '../nav/geo/frame';
import { shareNearest } from '../nav/geo/lines';

/** Metres between the places looked at along a route. */
export const VIA_STEP_M = 75;
/** Closer than this, two routes share the road. */
export const VIA_APART_M = 40;
/** Each name is a search for the nearest house. */
export const VIA_ASKED = 12;

/** How far around itself a sample is entered: enough also where a degree of longitude is shorter than at the first one. */
const REACH_M = 1.5 * VIA_APART_M;
/** So wide that each sample lies in four cells at most. */
const CELL_M = 2 * REACH_M;

type Line = readonly LatLon[];

/**
 * For each route the street that tells it from the others: the one it follows longest where it shares the road with
 * none of them. Null where no such street has a name.
 */
export function viaNames(
  lines: readonly Line[],
  nameAt: (point: LatLon) => string | null,
): (string | null)[] {
  return lines.map((line, i) => {
    const samples = alongEvery(line, VIA_STEP_M);
    const apart = apartFrom(lines.toSpliced(i, 1), samples);
    return mostFrequent(spread(apart, VIA_ASKED).map(nameAt));
  });
}

/** The first point of a line, and one after each step along it. */
export function alongEvery(line: Line, stepM: number): LatLon[] {
  if (line.length === 0) return [];
  const points = [line[0]];
  const lonScale = Math.cos(line[0].lat * RAD_PER_DEG);
  let sincePointM = 0;
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1], line[i]];
    const dLat = b.lat - a.lat;
    const dLon = b.lon - a.lon;
    const lengthM = Math.hypot(dLon * lonScale, dLat) * DEGREE_M;
    let atM = stepM - sincePointM;
    for (; atM <= lengthM; atM += stepM) {
      const share = atM / lengthM;
      points.push({ lat: a.lat + share * dLat, lon: a.lon + share * dLon });
    }
    sincePointM = lengthM - (atM - stepM);
  }
  return points;
}

/** The samples that lie beside none of the lines. */
function apartFrom(lines: readonly Line[], samples: readonly LatLon[]): readonly LatLon[] {
  if (samples.length === 0) return samples;
  const grid = new SampleGrid(samples);
  for (const line of lines) grid.strikeBeside(line);
  return samples.filter((_, i) => grid.isApart[i]);
}

/**
 * Finds the samples near a line. There are far fewer samples than segments, so it is they that are entered, in each cell
 * that they are near to. As each is measured anyway, cells far from one another may share a place in the table.
 */
class SampleGrid {
  readonly isApart: Uint8Array;
  private readonly x: Float64Array;
  private readonly y: Float64Array;
  /** East–west metres at each sample's latitude, as a share of those at the first one's. */
  private readonly widths: Float64Array;
  /** The first entry of each cell and the one after each entry; −1 ends the chain. Four entries for each sample. */
  private readonly first: Int32Array;
  private readonly next: Int32Array;
  private readonly origin: LatLon;
  private readonly lonScale: number;

  constructor(samples: readonly LatLon[]) {
    const count = samples.length;
    this.origin = samples[0];
    this.lonScale = Math.cos(this.origin.lat * RAD_PER_DEG);
    this.isApart = new Uint8Array(count).fill(1);
    this.x = Float64Array.from(samples, ({ lon }) => this.east(lon));
    this.y = Float64Array.from(samples, ({ lat }) => this.north(lat));
    this.widths = Float64Array.from(samples, ({ lat }) => Math.cos(lat * RAD_PER_DEG) / this.lonScale);
    this.first = new Int32Array(2 ** Math.ceil(Math.log2(8 * count))).fill(-1);
    this.next = new Int32Array(4 * count);
    for (let entry = 0; entry < this.next.length; entry++) {
      const i = entry >> 2;
      const column = Math.floor((this.x[i] + (entry & 1 ? REACH_M : -REACH_M)) / CELL_M);
      const row = Math.floor((this.y[i] + (entry & 2 ? REACH_M : -REACH_M)) / CELL_M);
      const cell = this.cell(column, row);
      this.next[entry] = this.first[cell];
      this.first[cell] = entry;
    }
  }

  private east(lon: number): number {
    return (lon - this.origin.lon) * this.lonScale * DEGREE_M;
  }

  private north(lat: number): number {
    return (lat - this.origin.lat) * DEGREE_M;
  }

  private cell(column: number, row: number): number {
    return (Math.imul(column, 73_856_093) ^ Math.imul(row, 19_349_663)) & (this.first.length - 1);
  }

  /** Marks the samples beside the line as not apart. */
  strikeBeside(line: Line): void {
    if (line.length === 0) return;
    let ax = this.east(line[0].lon);
    let ay = this.north(line[0].lat);
    // From the first point to itself, too: the line may have no other.
    for (const { lat, lon } of line) {
      const bx = this.east(lon);
      const by = this.north(lat);
      this.strikeSegment(ax, ay, bx, by);
      ax = bx;
      ay = by;
    }
  }

  private strikeSegment(ax: number, ay: number, bx: number, by: number): void {
    const toColumn = Math.floor(Math.max(ax, bx) / CELL_M);
    const toRow = Math.floor(Math.max(ay, by) / CELL_M);
    for (let column = Math.floor(Math.min(ax, bx) / CELL_M); column <= toColumn; column++) {
      for (let row = Math.floor(Math.min(ay, by) / CELL_M); row <= toRow; row++) {
        for (let entry = this.first[this.cell(column, row)]; entry >= 0; entry = this.next[entry]) {
          const i = entry >> 2;
          if (this.isApart[i] && this.isBeside(i, ax, ay, bx, by)) this.isApart[i] = 0;
        }
      }
    }
  }

  private isBeside(i: number, ax: number, ay: number, bx: number, by: number): boolean {
    const width = this.widths[i];
    const dx = (bx - ax) * width;
    const dy = by - ay;
    const fromX = (ax - this.x[i]) * width;
    const fromY = ay - this.y[i];
    const share = shareNearest(fromX, fromY, dx, dy);
    const awayX = fromX + share * dx;
    const awayY = fromY + share * dy;
    return awayX * awayX + awayY * awayY <= VIA_APART_M * VIA_APART_M;
  }
}

/** At most so many of the items, evenly from the whole list. */
function spread<T>(items: readonly T[], count: number): readonly T[] {
  if (items.length <= count) return items;
  return Array.from({ length: count }, (_, k) => items[Math.floor(((k + 0.5) * items.length) / count)]);
}

/** Among equals the first. */
function mostFrequent(names: readonly (string | null)[]): string | null {
  const counts = new Map<string, number>();
  for (const name of names) if (name) counts.set(name, (counts.get(name) ?? 0) + 1);
  const most = Math.max(...counts.values());
  return [...counts].find(([, count]) => count === most)?.[0] ?? null;
}
