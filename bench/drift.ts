import { type LatLon, LocalFrame } from '../src/nav/geo/frame';
import type { Rng } from '../src/nav/mapmatch/particles/rng';

export interface DriftOptions {
  /** On each axis. */
  offM: number;
  /** After so long the dot is off elsewhere. */
  withinS: number;
}

/** Satellites let a dot wander about the car. */
export class Drift {
  private east = 0;
  private north = 0;

  constructor(
    private readonly random: Rng,
    private readonly options: DriftOptions,
  ) {}

  /** Where a place seems to be so long after the last one. */
  after(seconds: number, place: LatLon): LatLon {
    const { offM, withinS } = this.options;
    const keep = Math.exp(-seconds / withinS);
    const moved = (fromM: number) => keep * fromM + offM * Math.sqrt(1 - keep * keep) * this.random.gauss();
    this.east = moved(this.east);
    this.north = moved(this.north);
    return new LocalFrame(place).toCoordinate(this.east, this.north);
  }
}
