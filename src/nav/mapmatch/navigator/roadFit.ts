import type { NavFix } from '../inputs';
import type { ParticleFilter } from '../particleFilter';
import type { RoadSearch } from '../particles/queries';
import { askMatcher } from './matcher';
import type { NavState } from './state';

const rad = (deg: number) => (deg * Math.PI) / 180;

/** Neighbouring fixes say the same, so only one in so many metres counts. */
const SPACING_M = 20;
const KEPT = 45;
/** Half a street, and the error of the map; the fix's own radius comes on top. */
const BESIDE_M = 9;
const SAME_WAY_RAD = rad(30);
/** Without any road so near, the map has nothing to say of this place. */
const MAPPED_M = 250;

/** Whether the latest satellite fixes lay on roads that ran their way. */
export class RoadFit {
  /** Oldest first. */
  private onRoad: boolean[] = [];
  private notedM = Number.NEGATIVE_INFINITY;

  /** Fixes that a spoofer holds beside the car move just as it does, but through houses. */
  note(s: NavState, { courseRad, hAccM }: NavFix, { e, n }: { e: number; n: number }): void {
    const headingRad = courseRad ?? s.filter?.ekf.psi;
    const { obdDistanceM } = s.stats;
    if (headingRad === undefined || obdDistanceM - this.notedM < SPACING_M) return;
    this.notedM = obdDistanceM;
    const onRoad = askMatcher(s, null, matcher =>
      isOnRoad(matcher, { e, n, headingRad, radiusM: BESIDE_M + hAccM, toleranceRad: SAME_WAY_RAD }),
    );
    if (onRoad === null) return;
    this.onRoad.push(onRoad);
    if (this.onRoad.length > KEPT) this.onRoad.shift();
  }

  /** Of the latest so many fixes that were noted; null while there are fewer. */
  share(count: number): number | null {
    if (this.onRoad.length < count) return null;
    return this.onRoad.slice(-count).filter(Boolean).length / count;
  }

  /** Of all since the beginning; null while none was noted. */
  get wholeShare(): number | null {
    return this.onRoad.length > 0 ? this.share(this.onRoad.length) : null;
  }
}

/** Null where there is no map. */
function isOnRoad(matcher: ParticleFilter, where: RoadSearch): boolean | null {
  if (matcher.nearestRoad(where)) return true;
  return matcher.roadsAround({ ...where, radiusM: MAPPED_M }).nearestM <= MAPPED_M ? false : null;
}
