/** The cloud: one typed array per property, one slot per particle. */
export class Particles {
  /** 1 while the particle moves freely, 0 while it is bound to an edge. */
  readonly offRoad: Uint8Array;
  /** Graph id of its edge, without meaning off the roads. */
  readonly edge: Float64Array;
  /** Metres along the edge from its first vertex. */
  readonly offset: Float64Array;
  /** The way the car faces on the edge: +1 as drawn, −1 against. */
  readonly dir: Int8Array;
  readonly e: Float64Array;
  readonly n: Float64Array;
  /** Heading. */
  readonly psi: Float64Array;
  /** Its own relative odometer error. */
  readonly dks: Float64Array;
  /** While nobody knows the car's speed: how many sigmas faster than reckoned it drives. */
  readonly faster: Float64Array;
  /** Running sum of its heading changes, unwrapped: how far its road has turned under it. */
  readonly roadTurn: Float64Array;
  /** `roadTurn` when turns were last compared. */
  readonly anchorTurn: Float64Array;
  /** `roadTurn` when the car last drove straight. */
  readonly straightTurn: Float64Array;
  /** Logarithm of a particle's weight, for weighing. */
  readonly logw: Float64Array;
  /** A particle's weight, for reading: as of the last normalization, when all weights summed to 1. */
  readonly w: Float64Array;
  /** Slots by descending weight, kept until the weights change. */
  order: Int32Array | null = null;
  /** All slots, one after the other. */
  readonly slots: Int32Array;

  constructor(readonly size: number) {
    this.offRoad = new Uint8Array(size);
    this.edge = new Float64Array(size);
    this.offset = new Float64Array(size);
    this.dir = new Int8Array(size);
    this.e = new Float64Array(size);
    this.n = new Float64Array(size);
    this.psi = new Float64Array(size);
    this.dks = new Float64Array(size);
    this.faster = new Float64Array(size);
    this.roadTurn = new Float64Array(size);
    this.anchorTurn = new Float64Array(size);
    this.straightTurn = new Float64Array(size);
    this.logw = new Float64Array(size);
    this.w = new Float64Array(size);
    this.slots = new Int32Array(size).map((_, i) => i);
  }

  copy(source: Particles, from: number, to: number): void {
    this.offRoad[to] = source.offRoad[from];
    this.edge[to] = source.edge[from];
    this.offset[to] = source.offset[from];
    this.dir[to] = source.dir[from];
    this.e[to] = source.e[from];
    this.n[to] = source.n[from];
    this.psi[to] = source.psi[from];
    this.dks[to] = source.dks[from];
    this.faster[to] = source.faster[from];
    this.roadTurn[to] = source.roadTurn[from];
    this.anchorTurn[to] = source.anchorTurn[from];
    this.straightTurn[to] = source.straightTurn[from];
    this.logw[to] = source.logw[from];
    this.w[to] = source.w[from];
  }
}
