import type { LocalFrame } from '../../geo/frame';
import { idTile, RestrictionKind } from './graphFormat';
import { Junction, type WayOn } from './junction';
import { JunctionTile } from './junctionTile';
import type { Restriction, Tile } from './tile';
import { TileCache } from './tileCache';

// Taken once, since bundlers read an import through a getter.
const tileNumber = idTile;

/** Reads junctions from tiles of their own, which it keeps up to a stated size. */
export class JunctionReader {
  private readonly junction = new Junction();
  private readonly cache: TileCache<JunctionTile>;

  constructor(
    /** Gives the tile, and others that came with it. */
    private readonly readTiles: (tile: number) => readonly Tile[],
    private frame: LocalFrame,
    capacityBytes: number,
  ) {
    this.cache = new TileCache(capacityBytes);
  }

  /** Turns are measured in the frame, so all tiles go with it. */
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
    const here = this.tileOf(edge);
    const arrivalRad = here.arrivalRad(edge, dir);
    here.placeEnd(edge, dir, junction);

    const node = here.nodeAhead(edge, dir);
    const tile = this.tile(tileNumber(node));
    const ways = junction.resize(tile.degree(node));
    if (ways.length === 0) return junction;
    junction.flags = tile.nodeFlags(node);
    for (let i = 0; i < ways.length; i++) {
      const way = ways[i];
      const wayOn = tile.wayOn(node, i);
      way.edge = Math.floor(wayOn / 2);
      way.dir = wayOn === 2 * way.edge ? 1 : -1;
      way.uTurn = way.edge === edge;
      way.restricted = false;
      (tile.has(way.edge) ? tile : this.tileOf(way.edge)).describe(way, arrivalRad);
    }
    const restrictions = tile.restrictionsAt(node);
    if (restrictions) restrict(ways, edge, restrictions);
    return junction;
  }

  private tileOf(edge: number): JunctionTile {
    const tile = this.tile(tileNumber(edge));
    if (!tile.has(edge)) throw new RangeError(`no edge ${edge}`);
    return tile;
  }

  private tile(index: number): JunctionTile {
    const known = this.cache.get(index);
    if (known) return known;
    let asked: JunctionTile | undefined;
    for (const tile of this.readTiles(index)) {
      if (this.cache.get(tile.index)) continue;
      const junctions = new JunctionTile(tile, this.frame);
      this.cache.add(junctions);
      if (tile.index === index) asked = junctions;
    }
    return asked!;
  }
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
