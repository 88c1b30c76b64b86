/** Neighbouring fixes say the same, so only one in so many metres counts. */
const SPACING_M = 20;
const KEPT = 45;
const ENOUGH = 12;

/**
 * Whether the latest satellite fixes lay on roads that ran their way. Fixes that a spoofer holds beside the car move just
 * as it does, but through houses.
 */
export class RoadFit {
  /** The map has known the place of some of them. */
  isMapped = false;
  /** Oldest first. */
  private onRoad: boolean[] = [];
  private notedM = Number.NEGATIVE_INFINITY;
  private noted = 0;
  private notedOnRoad = 0;

  /**
   * Asks about a fix when it is time, at this reading of the odometer. The answer null, for no map, does not count, nor any of a fix
   * that would lie on a road whether it is true or not.
   */
  note(distanceM: number, isOnRoad: () => boolean | null, isTelling: boolean): void {
    if (distanceM - this.notedM < SPACING_M) return;
    this.notedM = distanceM;
    const onRoad = isOnRoad();
    this.isMapped ||= onRoad !== null;
    if (onRoad === null || !isTelling) return;
    this.noted += 1;
    if (onRoad) this.notedOnRoad += 1;
    this.onRoad.push(onRoad);
    if (this.onRoad.length > KEPT) this.onRoad.shift();
  }

  /** The share of the latest so many fixes that lay on roads; null while fewer were noted. */
  share(count: number): number | null {
    if (this.onRoad.length < count) return null;
    return this.onRoad.slice(-count).filter(Boolean).length / count;
  }

  /** The share of the latest fixes, however few; null while none was noted. */
  get latestShare(): number | null {
    return this.onRoad.length > 0 ? this.share(this.onRoad.length) : null;
  }

  /** The share of all fixes since the beginning; null while they are few. */
  get wholeShare(): number | null {
    return this.noted >= ENOUGH ? this.notedOnRoad / this.noted : null;
  }
}
