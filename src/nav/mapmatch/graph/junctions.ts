import type { LocalFrame } from '../../geo/frame';
import { COORD_SCALE, idTile, Oneway, RestrictionKind } from './format';
import type { RoadExit } from './records';
import { RoadColumns } from './roadColumns';
import type { Restriction, Tile } from './tile';
import { TileCache } from './tileCache';

/** One way on at a junction, with all that choosing a way asks of the road there. */
export interface WayOn extends RoadExit {
  /** `RoadClass` */
  cls: number;
  /** `EdgeFlag` bits */
  flags: number;
  maxspeedKph: number;
  lengthM: number;
  /** Where that road ends. */
  lat: number;
  lon: number;
}

/**
 * The junction ahead of a traveller. A route search looks at a million of them a second, so one record serves
 * them all: it holds until the next question.
 */
export class Junction {
  lat = Number.NaN;
  lon = Number.NaN;
  /** `NodeFlag` bits */
  flags = 0;
  /** One for each edge end that meets here, the traveller's own road included. */
  ways: readonly WayOn[] = [];
  /** The same records in a list of each length. */
  private readonly lists: WayOn[][] = [[]];

  get degree(): number {
    return this.ways.length;
  }

  /** Makes so many ways on, for the caller to fill in. */
  resize(ways: number): readonly WayOn[] {
    while (this.lists.length <= ways) this.lists.push([...this.lists[this.lists.length - 1], emptyWay()]);
    this.ways = this.lists[ways];
    return this.ways;
  }
}

function emptyWay(): WayOn {
  return {
    edge: Number.NaN,
    dir: 1,
    turnRad: Number.NaN,
    againstOneway: false,
    restricted: false,
    uTurn: false,
    cls: 0,
    flags: 0,
    maxspeedKph: 0,
    lengthM: Number.NaN,
    lat: Number.NaN,
    lon: Number.NaN,
  };
}

/** Reads junctions from the columns of the tiles, which it keeps for itself. */
export class JunctionReader {
  private readonly junction = new Junction();
  private readonly cache: TileCache<RoadColumns>;

  constructor(
    private readonly readTile: (tile: number) => Tile,
    private frame: LocalFrame,
    capacityBytes: number,
  ) {
    this.cache = new TileCache(capacityBytes);
  }

  /** Turns are measured in the frame, so all columns go with it. */
  setFrame(frame: LocalFrame): void {
    this.frame = frame;
    this.cache.trim(0);
  }

  trim(keepBytes: number): void {
    this.cache.trim(keepBytes);
  }

  /** The junction ahead of a traveller on `edge` in direction `dir`. */
  ahead(edge: number, dir: number): Junction {
    const { junction } = this;
    const here = this.columns(idTile(edge));
    const a = indexIn(here, edge);
    const end = 4 * a + (dir === 1 ? 2 : 0);
    junction.lon = here.ends[end] * COORD_SCALE;
    junction.lat = here.ends[end + 1] * COORD_SCALE;
    const arrivalRad = dir === 1 ? here.headings[2 * a + 1] : fold(here.headings[2 * a] + Math.PI);

    const node = dir === 1 ? here.to[a] : here.firstId + here.from[a];
    const tile = this.columns(idTile(node));
    const k = node - tile.firstId;
    if (k >= tile.nodeCount) {
      junction.resize(0);
      return junction;
    }
    junction.flags = tile.nodeFlags[k];
    const first = tile.firstWay[k];
    const ways = junction.resize(tile.firstWay[k + 1] - first);
    for (let i = 0; i < ways.length; i++) {
      const way = ways[i];
      way.edge = Math.floor(tile.waysOn[first + i] / 2);
      way.dir = tile.waysOn[first + i] === 2 * way.edge ? 1 : -1;
      way.uTurn = way.edge === edge;
      way.restricted = false;
      this.describe(way, arrivalRad);
    }
    const restrictions = tile.restrictions.size > 0 ? tile.restrictions.get(k) : undefined;
    if (restrictions) restrict(ways, edge, restrictions);
    return junction;
  }

  private describe(way: WayOn, arrivalRad: number): void {
    const tile = this.columns(idTile(way.edge));
    const a = indexIn(tile, way.edge);
    const forth = way.dir === 1;
    const departureRad = forth ? tile.headings[2 * a] : fold(tile.headings[2 * a + 1] + Math.PI);
    const end = 4 * a + (forth ? 2 : 0);
    way.turnRad = fold(departureRad - arrivalRad);
    way.againstOneway = tile.oneway[a] === (forth ? Oneway.backward : Oneway.forward);
    way.cls = tile.cls[a];
    way.flags = tile.flags[a];
    way.maxspeedKph = tile.maxspeedKph[a];
    way.lengthM = tile.lengthM[a];
    way.lon = tile.ends[end] * COORD_SCALE;
    way.lat = tile.ends[end + 1] * COORD_SCALE;
  }

  private columns(tile: number): RoadColumns {
    const known = this.cache.get(tile);
    if (known) return known;
    const columns = new RoadColumns(this.readTile(tile), this.frame);
    this.cache.add(columns);
    return columns;
  }
}

function indexIn(tile: RoadColumns, edge: number): number {
  const a = edge - tile.firstId;
  if (a >= tile.edgeCount) throw new RangeError(`no edge ${edge}`);
  return a;
}

/** Marks what the restrictions of one node forbid to who arrives on `edge`. An `only` outdoes every `no`. */
function restrict(ways: readonly WayOn[], edge: number, restrictions: readonly Restriction[]): void {
  const own = restrictions.filter(({ from }) => from === edge);
  const only = own.filter(({ kind }) => kind === RestrictionKind.only);
  for (const way of ways) {
    way.restricted =
      only.length > 0
        ? !only.some(({ to }) => to === way.edge)
        : own.some(({ kind, to }) => kind === RestrictionKind.no && to === way.edge);
  }
}

/** Into (−π, π]. */
function fold(angle: number): number {
  const folded = angle - 2 * Math.PI * Math.floor((angle + Math.PI) / (2 * Math.PI));
  return folded === -Math.PI ? Math.PI : folded;
}
