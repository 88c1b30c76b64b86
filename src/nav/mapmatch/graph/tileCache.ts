import type { Tile } from './tile';

/**
 * Keeps the tiles used last. Tiles go in batches of an eighth, so that the order of use is sorted out once per
 * batch and not at every load; pinned tiles stay whatever happens.
 */
export class TileCache {
  private readonly tiles = new Map<number, Tile>();
  private pinned: ReadonlySet<number> = new Set();
  private clock = 0;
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
    this.touch(tile);
    if (this.tiles.size > this.capacity) {
      this.evictDownTo(Math.max(1, this.capacity - Math.floor(this.capacity / 8)));
    }
  }

  pin(tiles: Iterable<number>): void {
    this.pinned = new Set(tiles);
  }

  /** Drops all unpinned tiles but the `keep` used last, when there are more than `keep` tiles at all. */
  trim(keep: number): void {
    if (this.tiles.size <= keep) return;
    const unpinned = this.oldestFirst();
    for (const tile of unpinned.slice(0, Math.max(0, unpinned.length - keep))) this.drop(tile);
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
      if (this.tiles.size <= target) return;
      if (tile !== this.last) this.drop(tile);
    }
  }

  private oldestFirst(): Tile[] {
    return [...this.tiles.values()].filter(t => !this.pinned.has(t.index)).sort((a, b) => a.used - b.used);
  }

  private drop(tile: Tile): void {
    this.tiles.delete(tile.index);
    if (tile === this.last) this.last = undefined;
  }
}
