import { haversineM } from '../../geo/geodesy';
import { hypot } from '../../geo/portableMath';
import type { IntegrityConfig } from './config';
import { combinedSigma, type SeenFix } from './seenFix';

/**
 * A refused stream of fixes on its way to prove that it moves like the car. Over fifty metres a circle at the car's speed does
 * too, so it also has to lead from each place that it passed to each later one as far as the car's own track does.
 */
export class Proof {
  /** Short comparisons passed. */
  tests = 0;
  /** How far from the dead reckoning it began. */
  private fromAwayM: number | null = null;
  private marks: SeenFix[] = [];

  constructor(
    /** The odometer at its beginning. */
    public fromM: number,
    /** The stream had been believed until it slipped away from the car. */
    public slipped: boolean,
    private readonly config: IntegrityConfig,
  ) {}

  /** Takes the stream's next fix; one that went elsewhere than the car begins anew. */
  note(fix: SeenFix, shapePassed: boolean): void {
    if (shapePassed) this.tests += 1;
    const { proofEveryM, proofWindowUs, proofWindowM } = this.config;
    const last = this.marks.at(-1);
    if (!fix.track || (last && fix.distanceM - last.distanceM < proofEveryM)) return;
    this.marks = this.marks.filter(
      ({ tUs, distanceM, track }) =>
        track?.epoch === fix.track?.epoch &&
        fix.tUs - tUs <= proofWindowUs &&
        fix.distanceM - distanceM <= proofWindowM,
    );
    if (!this.marks.every(mark => this.wentAlong(mark, fix))) {
      this.fromM = fix.distanceM;
      this.tests = 0;
      this.marks = [];
      this.fromAwayM = null;
    }
    this.marks.push(fix);
  }

  /**
   * Whether the dead reckoning, now `awayM` from the stream, falls ever farther behind. A slow drag that nobody noticed taught it a
   * wrong speed and heading, so it goes on leaving the car; from fixes that jumped aside it would keep its distance.
   */
  leavesBehind(awayM: number, movedM: number): boolean {
    this.fromAwayM ??= awayM;
    const { leftBehindShare, verifyConfirmedM } = this.config;
    return awayM > this.fromAwayM * (1 + (leftBehindShare * movedM) / verifyConfirmedM);
  }

  private wentAlong(from: SeenFix, to: SeenFix): boolean {
    const { shapeScale, shapeSigmas, shapeMarginM } = this.config;
    const ownM = hypot(to.track!.e - from.track!.e, to.track!.n - from.track!.n);
    const toleranceM =
      shapeScale * (to.distanceM - from.distanceM) +
      shapeSigmas * combinedSigma(from.sigmaM, to.sigmaM) +
      shapeMarginM;
    return Math.abs(haversineM(from, to) - ownM) <= toleranceM;
  }
}
