import type { RelativeTrack } from './relativeTrack';

/** How late the fixes are taken to be. */
export class FixLag {
  // Added to places on the car's own track, which would otherwise leap with the lag.
  trackE = 0;
  trackN = 0;

  constructor(private lagS: number) {}

  /** Takes over what is known now. Tells by how many seconds the fixes are later than thought. */
  learn(lagS: number, track: RelativeTrack, tUs: number): number {
    const laterS = lagS - this.lagS;
    if (laterS !== 0) {
      const before = track.at(tUs - this.lagS * 1_000_000);
      const now = track.at(tUs - lagS * 1_000_000);
      this.trackE += before.e - now.e;
      this.trackN += before.n - now.n;
      this.lagS = lagS;
    }
    return laterS;
  }
}
