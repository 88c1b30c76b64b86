import { type LatLon, LocalFrame } from '../src/nav/geo/frame';
import type { Rng } from '../src/nav/mapmatch/particles/rng';

/** Satellites let a dot wander about the car: by `offM` on each axis, and after `withinS` it is off elsewhere. */
export class Drift {
  private east = 0;
  private north = 0;

  constructor(
    private readonly random: Rng,
    private readonly offM: number,
    private readonly withinS: number,
  ) {}

  /** Where a place seems to be so long after the last one. */
  after(seconds: number, place: LatLon): LatLon {
    const keep = Math.exp(-seconds / this.withinS);
    const moved = (offM: number) =>
      keep * offM + this.offM * Math.sqrt(1 - keep * keep) * this.random.gauss();
    this.east = moved(this.east);
    this.north = moved(this.north);
    return new LocalFrame(place).toCoordinate(this.east, this.north);
  }
}
