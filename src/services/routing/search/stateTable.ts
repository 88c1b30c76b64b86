/**
 * The containers of the route search. They hold a million states in typed arrays that grow by doubling, since an
 * object for each would cost more than the search itself.
 */

const EMPTY = -1;

/** From a whole number of 0 or more, up to 2^53, to a row number. */
export class KeyIndex {
  /** Each slot's key, or −1. */
  keys: Float64Array;
  values: Int32Array;
  mask: number;
  size = 0;

  constructor(expected = 4096) {
    let slots = 16;
    while (slots < 2 * expected) slots *= 2;
    this.keys = new Float64Array(slots).fill(EMPTY);
    this.values = new Int32Array(slots);
    this.mask = slots - 1;
  }

  /** The value of a key, or −1. */
  get(key: number): number {
    const slot = this.slotOf(key);
    return this.keys[slot] === key ? this.values[slot] : -1;
  }

  set(key: number, value: number): void {
    if (2 * (this.size + 1) > this.keys.length) this.grow();
    const slot = this.slotOf(key);
    if (this.keys[slot] !== key) {
      this.keys[slot] = key;
      this.size++;
    }
    this.values[slot] = value;
  }

  grow(): void {
    const { keys, values } = this;
    this.keys = new Float64Array(2 * keys.length).fill(EMPTY);
    this.values = new Int32Array(2 * keys.length);
    this.mask = 2 * keys.length - 1;
    for (let i = 0; i < keys.length; i++) {
      if (keys[i] === EMPTY) continue;
      const slot = this.slotOf(keys[i]);
      this.keys[slot] = keys[i];
      this.values[slot] = values[i];
    }
  }

  /** The slot that holds the key, or the empty one where it belongs. */
  private slotOf(key: number): number {
    const { keys, mask } = this;
    // Eight neighbouring keys share a line of the processor's cache: roads that meet often have such numbers.
    const low = key >>> 3;
    const high = Math.floor(key / 4294967296);
    const hash = Math.imul(low ^ Math.imul(high, 2654435761), 2246822507);
    let slot = (((hash ^ (hash >>> 15)) << 3) | (key & 7)) & mask;
    while (keys[slot] !== key && keys[slot] !== EMPTY) slot = (slot + 1) & mask;
    return slot;
  }
}

const FIRST_ROWS = 4096;

/** The states that a search has reached, one row each. */
export class StateTable {
  size = 0;
  keys = new Float64Array(FIRST_ROWS);
  /** Seconds from the start to the far end of the state's edge. */
  g = new Float64Array(FIRST_ROWS);
  /** Estimated seconds from there. */
  h = new Float64Array(FIRST_ROWS);
  /** Row of the state before, −1 at the start. */
  parent = new Int32Array(FIRST_ROWS);
  /** 1 once the state was expanded. */
  closed = new Uint8Array(FIRST_ROWS);
  readonly index = new KeyIndex();

  /** The row of a key, or −1. */
  find(key: number): number {
    return this.index.get(key);
  }

  add(key: number, g: number, h: number, parent: number): number {
    if (this.size === this.keys.length) this.grow();
    const row = this.size++;
    this.keys[row] = key;
    this.g[row] = g;
    this.h[row] = h;
    this.parent[row] = parent;
    this.index.set(key, row);
    return row;
  }

  grow(): void {
    this.keys = doubled(this.keys);
    this.g = doubled(this.g);
    this.h = doubled(this.h);
    this.parent = doubled(this.parent);
    this.closed = doubled(this.closed);
  }
}

/** Pairs of a priority and a value; the smallest priority comes out first. */
export class MinHeap {
  keys = new Float64Array(1024);
  values = new Int32Array(1024);
  private n = 0;

  get size(): number {
    return this.n;
  }

  push(key: number, value: number): void {
    if (this.n === this.keys.length) this.grow();
    const { keys, values } = this;
    let i = this.n++;
    while (i > 0) {
      const above = (i - 1) >> 1;
      if (keys[above] <= key) break;
      keys[i] = keys[above];
      values[i] = values[above];
      i = above;
    }
    keys[i] = key;
    values[i] = value;
  }

  pop(): number | undefined {
    if (this.n === 0) return undefined;
    const { keys, values } = this;
    const top = values[0];
    const n = --this.n;
    const key = keys[n];
    let i = 0;
    for (;;) {
      let below = 2 * i + 1;
      if (below >= n) break;
      if (below + 1 < n && keys[below + 1] < keys[below]) below++;
      if (keys[below] >= key) break;
      keys[i] = keys[below];
      values[i] = values[below];
      i = below;
    }
    keys[i] = key;
    values[i] = values[n];
    return top;
  }

  peekKey(): number {
    return this.n > 0 ? this.keys[0] : Number.POSITIVE_INFINITY;
  }

  grow(): void {
    this.keys = doubled(this.keys);
    this.values = doubled(this.values);
  }
}

function doubled<T extends Float64Array | Int32Array | Uint8Array>(column: T): T {
  const larger = new (column.constructor as new (length: number) => T)(2 * column.length);
  larger.set(column);
  return larger;
}
