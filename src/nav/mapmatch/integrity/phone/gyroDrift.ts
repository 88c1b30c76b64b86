import { wrapAngle } from '../../../geo/angle';
import { type FeltFix, secondsBetween } from '../feltFix';

const STANDS_AFTER_S = 2;
const LEAST_S = 5;
/** No gyro drifts so fast: then something turns the phone, a ferry or a hand. */
const MOST_RADS = 0.004;
/** A stand as long as this tells as much as all before. */
const AVERAGED_S = 10;

/** What the gyro turns while the phone lies still is its own drift, which is taken off all that it tells. */
export class GyroDrift {
  private rads = 0;
  /** The same when the present stand began. */
  private radsBefore = 0;
  private stand: FeltFix | null = null;
  private last: FeltFix | null = null;
  private driftedRad = 0;

  /** The fix with the turn as it was without the drift. */
  without(fix: FeltFix): FeltFix {
    const { last } = this;
    this.last = fix;
    if (last) this.driftedRad = wrapAngle(this.driftedRad + this.rads * secondsBetween(last, fix));
    this.learn(fix);
    const turnedRad = wrapAngle(fix.felt.turnedRad - this.driftedRad);
    return { ...fix, felt: { ...fix.felt, turnedRad } };
  }

  private learn(fix: FeltFix): void {
    if (fix.felt.stillForS < STANDS_AFTER_S) {
      this.stand = null;
      return;
    }
    if (!this.stand) {
      this.stand = fix;
      this.radsBefore = this.rads;
    }
    const forS = secondsBetween(this.stand, fix);
    const rads = wrapAngle(fix.felt.turnedRad - this.stand.felt.turnedRad) / forS;
    if (forS < LEAST_S || Math.abs(rads) > MOST_RADS) return;
    this.rads = this.radsBefore + ((rads - this.radsBefore) * forS) / (forS + AVERAGED_S);
  }
}
