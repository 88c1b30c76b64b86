/** What a cache keeps of one tile. */
export interface Cached {
  readonly index: number;
  /** What it takes of the cache's capacity. */
  readonly weight: number;
  /** When it was last asked for, on the cache's own counter. */
  used: number;
}

/**
 * Keeps the tiles used last. Tiles go in batches of an eighth, so that the order of use is sorted out once per
 * batch and not at every load; pinned tiles stay whatever happens.
 */
export class TileCache<Tile extends Cached> {
  private readonly tiles = new Map<number, Tile>();
  private pinned: ReadonlySet<number> = new Set();
  private clock = 0;
  /** Weight of all tiles. */
  private load = 0;
  /** Most questions go to the tile of the one before. */
  private last: Tile | undefined;

  constructor(private readonly capacity: number) {}

  get size(): number {
    return this.tiles.size;
  }

  get(index: number): Tile | undefined {
    const tile = this.last?.index === index ? this.last : this.tiles.get(index);
    if (tile) this.touch(tile);
    return tile;
  }

  add(tile: Tile): void {
    this.tiles.set(tile.index, tile);
    this.load += tile.weight;
    this.touch(tile);
    if (this.load > this.capacity) {
      this.evictDownTo(Math.max(1, this.capacity - Math.floor(this.capacity / 8)));
    }
  }

  pin(tiles: Iterable<number>): void {
    this.pinned = new Set(tiles);
  }

  /** When all tiles weigh more than `keep`, drops unpinned ones, the oldest first, until the others of them don't. */
  trim(keep: number): void {
    if (this.load <= keep) return;
    const unpinned = this.oldestFirst();
    let left = unpinned.reduce((sum, { weight }) => sum + weight, 0);
    for (const tile of unpinned) {
      if (left <= keep) return;
      left -= tile.weight;
      this.drop(tile);
    }
  }

  values(): Iterable<Tile> {
    return this.tiles.values();
  }

  private touch(tile: Tile): void {
    tile.used = ++this.clock;
    this.last = tile;
  }

  private evictDownTo(target: number): void {
    for (const tile of this.oldestFirst()) {
      if (this.load <= target) return;
      if (tile !== this.last) this.drop(tile);
    }
  }

  private oldestFirst(): Tile[] {
    return [...this.tiles.values()].filter(t => !this.pinned.has(t.index)).sort((a, b) => a.used - b.used);
  }

  private drop(tile: Tile): void {
    this.tiles.delete(tile.index);
    this.load -= tile.weight;
    if (tile === this.last) this.last = undefined;
  }
}
