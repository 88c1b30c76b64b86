import { rad } from '../geo/angle';
import { DEGREE_M, type LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import type { SearchFile } from './searchFile';

/** How far a settlement reaches by its tag, in metres. */
const KIND_REACH_M: Record<string, number> = {
  'place=city': 15000,
  'place=town': 6000,
  'place=village': 2500,
  'place=hamlet': 1200,
};
const OTHER_REACH_M = 1200;

/** The window that settlements are first picked with is a little too wide: the earth is no plane. */
const WINDOW_MARGIN = 1.05;

/** So many settlements are read at a step. */
const PART = 4096;

/** Ids from `from` up to but not including `to`. */
export interface Range {
  from: number;
  to: number;
}

interface Columns {
  lats: Float64Array;
  lons: Float64Array;
  /** How far each settlement reaches by the file; 0 where that is left to its kind. */
  storedReachM: Uint16Array;
  kindReachM: Uint16Array;
  /** The largest reach of any settlement. */
  farthestM: number;
  firstChild: Uint32Array;
  children: Uint32Array;
}

/** The settlements of a file, which are its first entities. */
export class Settlements {
  private reading: Generator<void, Columns>;
  private read: Columns | null = null;

  /** A car that stands still is asked for its surroundings with each letter. */
  private last: { point: LatLon; radiusM: number; found: number[] } | null = null;

  constructor(private readonly file: SearchFile) {
    this.reading = readColumns(file);
  }

  /** Reads what all questions need, a part at each step. */
  *readAhead(): Generator<void> {
    while (!this.read) {
      this.readOn();
      yield;
    }
  }

  /** The settlement whose kind usually reaches to a point, relatively the nearest of them. */
  around(point: LatLon): number | null {
    const { kindReachM } = this.columns();
    return this.reaching(point, id => kindReachM[id], 0)[0] ?? null;
  }

  /** The settlements with houses that may stand within a radius of a point, relatively the nearest first. */
  withHousesNear(point: LatLon, radiusM: number): number[] {
    const { last } = this;
    if (last?.radiusM === radiusM && last.point.lat === point.lat && last.point.lon === point.lon) {
      return last.found;
    }
    const { storedReachM, kindReachM } = this.columns();
    const found = this.reaching(point, id => (storedReachM[id] || kindReachM[id]) + radiusM, radiusM);
    this.last = { point: { lat: point.lat, lon: point.lon }, radiusM, found };
    return found;
  }

  /** The children of those settlements among sorted entity ids. */
  childrenOf(ids: ArrayLike<number>): Range[] {
    const { firstChild, children } = this.columns();
    const ranges: Range[] = [];
    for (let i = 0; i < ids.length && ids[i] < firstChild.length; i++) {
      const from = firstChild[ids[i]];
      const count = children[ids[i]];
      if (count > 0) ranges.push({ from, to: from + count });
    }
    return ranges.sort((a, b) => a.from - b.from);
  }

  private columns(): Columns {
    while (!this.read) this.readOn();
    return this.read;
  }

  private readOn(): void {
    try {
      const { done, value } = this.reading.next();
      if (done) this.read = value;
    } catch (error) {
      // Whoever asks again is told again.
      this.reading = readColumns(this.file);
      throw error;
    }
  }

  private reaching(point: LatLon, reachM: (id: number) => number, extraM: number): number[] {
    const { lats, lons, farthestM } = this.columns();
    const dLat = ((farthestM + extraM) * WINDOW_MARGIN) / DEGREE_M;
    const dLon = dLat / Math.max(0.01, Math.cos(rad(point.lat)));
    const found: { id: number; ratio: number }[] = [];
    for (let id = 0; id < lats.length; id++) {
      if (Math.abs(lats[id] - point.lat) > dLat || Math.abs(lons[id] - point.lon) > dLon) continue;
      const ratio = haversineM(point, { lat: lats[id], lon: lons[id] }) / reachM(id);
      if (ratio <= 1) found.push({ id, ratio });
    }
    return found.sort((a, b) => a.ratio - b.ratio).map(({ id }) => id);
  }
}

/** Pauses now and then: in a whole country this takes longer than a finger should wait. */
function* readColumns(file: SearchFile): Generator<void, Columns> {
  const count = file.header.settlements;
  const columns: Columns = {
    lats: new Float64Array(count),
    lons: new Float64Array(count),
    storedReachM: new Uint16Array(count),
    kindReachM: new Uint16Array(count),
    farthestM: 0,
    firstChild: new Uint32Array(count),
    children: new Uint32Array(count),
  };
  for (let id = 0; id < count; id++) {
    if (id % PART === PART - 1) yield;
    const { lat, lon, reachM, tagAt, child, nchild } = file.entity(id);
    if (child + nchild > file.header.entities) {
      throw new Error(`search file, settlement ${id}: ${nchild} children from ${child} on are too many`);
    }
    columns.lats[id] = lat;
    columns.lons[id] = lon;
    columns.storedReachM[id] = reachM;
    columns.kindReachM[id] = KIND_REACH_M[file.string(tagAt)] ?? OTHER_REACH_M;
    columns.farthestM = Math.max(columns.farthestM, reachM, columns.kindReachM[id]);
    columns.firstChild[id] = child;
    columns.children[id] = nchild;
  }
  return columns;
}
