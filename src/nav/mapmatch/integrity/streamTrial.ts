import { haversineM } from '../../geo/geodesy';
import { hypot } from '../../geo/portableMath';
import type { IntegrityConfig } from './config';
import { combinedSigma, type SeenFix } from './seenFix';

/** The straight line is so much shorter than a way round a corner. */
const TURNED_SHARE = 0.85;
/** A scale that true fixes have taught is wrong by no more. */
const TAUGHT_SHARE = 0.02;

/**
 * A refused stream of fixes on its way to prove that it moves like the car. Over fifty metres a circle at the car's speed does
 * too, so it also has to lead from each place that it passed to each later one as far as the car's own track does.
 */
export class StreamTrial {
  /** Short comparisons passed. */
  tests = 0;
  /** How far from the dead reckoning it began. */
  private fromAwayM: number | null = null;
  private marks: SeenFix[] = [];
  private hasTurned = false;
  /** The same in a car whose speed reads high or low. */
  private readonly taught: StreamTrial | null;

  constructor(
    /** The odometer at its beginning. */
    public fromM: number,
    /** The stream had been believed until it slipped away from the car. */
    public slipped: boolean,
    /** The car's true speed per unit of the one that it tells, as the last believed fixes had it. */
    taughtScale: number,
    private readonly config: IntegrityConfig,
    private readonly speedScale = 1,
  ) {
    const exact = { ...config, shapeScale: TAUGHT_SHARE };
    this.taught =
      speedScale === taughtScale ? null : new StreamTrial(fromM, slipped, taughtScale, exact, taughtScale);
  }

  /**
   * The one that has come farther. A slow drag along a straight road may have taught the scale, and still moves by it; only round a corner
   * it does not.
   */
  get best(): StreamTrial {
    const { taught } = this;
    return taught?.hasTurned && taught.fromM < this.fromM ? taught : this;
  }

  /** Takes the stream's next fix; one that went elsewhere than the car begins anew. */
  note(fix: SeenFix, shapePassed: boolean): void {
    this.taught?.note(fix, shapePassed);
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
      this.hasTurned = false;
    }
    this.hasTurned ||= this.marks.some(
      mark => ownM(mark, fix) < TURNED_SHARE * (fix.distanceM - mark.distanceM),
    );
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
    const toleranceM =
      shapeScale * (to.distanceM - from.distanceM) +
      shapeSigmas * combinedSigma(from.sigmaM, to.sigmaM) +
      shapeMarginM;
    return Math.abs(haversineM(from, to) - this.speedScale * ownM(from, to)) <= toleranceM;
  }
}

function ownM({ track: from }: SeenFix, { track: to }: SeenFix): number {
  return hypot(to!.e - from!.e, to!.n - from!.n);
}
