import { RowQueue } from '../rowQueue';

const M = 0;
const RAD = 1;

/** The odometer's recent readings, oldest first: how far the car had turned at which distance. */
export class TurnLog {
  private readonly readings = new RowQueue(2);

  get length(): number {
    return this.readings.length;
  }

  get oldestM(): number {
    return this.readings.get(0, M);
  }

  clear(): void {
    this.readings.clear();
  }

  /** Adds a reading and forgets those before `fromM`, but for the one that tells the turn at `fromM`. */
  push(distanceM: number, turnRad: number, fromM: number): void {
    const { readings } = this;
    readings.append();
    readings.set(readings.length - 1, M, distanceM);
    readings.set(readings.length - 1, RAD, turnRad);
    while (readings.length > 2 && readings.get(1, M) < fromM) readings.dropFirst();
  }

  /** The turn at the newest reading not after `distanceM`, else at the oldest one. */
  turnAt(distanceM: number): number {
    const { readings } = this;
    let i = readings.length - 1;
    while (i > 0 && readings.get(i, M) > distanceM) i--;
    return readings.get(i, RAD);
  }
}
