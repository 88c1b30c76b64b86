import { haversineM } from '../../geo/geodesy';
import type { IntegrityConfig } from './config';
import type { Felt } from './feltFix';
import { leapt, outOfReach, type SeenFix } from './seenFix';
import { shakenS } from './standingFixes';

interface Moment {
  /** The fix before. */
  previous: SeenFix | null;
  /** No time of distrust goes on. */
  believed: boolean;
  felt?: Felt;
}

/**
 * "maybe": a patient spoofer could have led the fixes so far from a standing car. "elsewhere": they go a long way, but nobody saw them
 * leave the car.
 */
export type Carried = 'surely' | 'maybe' | 'elsewhere';

/**
 * Finds out that a car is carried while its wheels stand, by a ferry or a tow truck; or that it drives, and its adapter hangs at
 * 0 km/h.
 */
export class CarriedCar {
  /** The fixes were believed when the car began to stand, and have not leapt since. */
  private isFollowed = false;
  /** They have left it by a jump, and were not believed since. Those that were followed a good way first may pause and go on. */
  private hasJumped = false;
  /** The first fix since the car last moved. */
  private from: SeenFix | null = null;
  /** The first one since the phone last lay still, too, and for how long that had felt a drive by then. */
  private stirred: { fix: SeenFix; shakenS: number } | null = null;

  constructor(private readonly config: IntegrityConfig) {}

  note(fix: SeenFix, { previous, believed, felt }: Moment): void {
    const { from, config } = this;
    const leaps = previous !== null && leapt(previous, fix, config);
    const moved = !from || fix.distanceM > from.distanceM;
    if (moved || leaps) {
      this.from = fix;
      this.isFollowed = believed && !leaps;
    }
    if (moved || believed) this.hasJumped = false;
    const wasWithCar = previous !== null && haversineM(from ?? fix, previous) <= config.ferriedM;
    this.hasJumped ||= wasWithCar && outOfReach(previous, fix, config);
    if (!felt) this.stirred = null;
    else if (moved || leaps || felt.stillForS > 0) this.stirred = { fix, shakenS: shakenS(felt) };
  }

  isCarriedTo(fix: SeenFix, felt?: Felt): Carried | null {
    const { from, stirred, isFollowed, hasJumped } = this;
    const { carriedM, towedM, towedS, ferriedM, ferriedUs } = this.config;
    if (!from) return null;
    const feltS = felt && stirred ? shakenS(felt) - stirred.shakenS : 0;
    if (isFollowed && feltS >= towedS && haversineM(stirred!.fix, fix) > towedM) return 'surely';
    const awayM = haversineM(from, fix);
    if (!isFollowed || hasJumped) return awayM > carriedM ? 'elsewhere' : null;
    if (awayM > carriedM) return 'surely';
    return awayM > ferriedM && fix.tUs - from.tUs >= ferriedUs ? 'maybe' : null;
  }
}
