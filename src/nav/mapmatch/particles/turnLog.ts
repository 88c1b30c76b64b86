/** The odometer's recent readings, oldest first: how far the car had turned at which distance. */
export class TurnLog {
  private distances = new Float64Array(64);
  private turns = new Float64Array(64);
  private first = 0;
  length = 0;

  clear(): void {
    this.length = 0;
  }

  get oldestM(): number {
    return this.distances[this.first];
  }

  /** Adds a reading and forgets those before `fromM`, but for the one that tells the turn at `fromM`. */
  push(distanceM: number, turnRad: number, fromM: number): void {
    if (this.length === this.distances.length) this.grow();
    const at = this.slot(this.length++);
    this.distances[at] = distanceM;
    this.turns[at] = turnRad;
    while (this.length > 2 && this.distances[this.slot(1)] < fromM) {
      this.first = this.slot(1);
      this.length--;
    }
  }

  /** The turn at the newest reading not after `distanceM`, else at the oldest one. */
  turnAt(distanceM: number): number {
    let i = this.length - 1;
    while (i > 0 && this.distances[this.slot(i)] > distanceM) i--;
    return this.turns[this.slot(i)];
  }

  private slot(i: number): number {
    return (this.first + i) & (this.distances.length - 1);
  }

  private grow(): void {
    const distances = new Float64Array(2 * this.length);
    const turns = new Float64Array(2 * this.length);
    for (let i = 0; i < this.length; i++) {
      distances[i] = this.distances[this.slot(i)];
      turns[i] = this.turns[this.slot(i)];
    }
    this.distances = distances;
    this.turns = turns;
    this.first = 0;
  }
}
