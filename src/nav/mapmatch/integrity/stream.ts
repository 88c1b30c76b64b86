import type { IntegrityConfig } from './config';
import { outOfReach, type SeenFix } from './seenFix';

export const NO_SEGMENT = -1;

/** Tells which fixes follow each other: after a gap or a jump another stream begins, of which nothing is known yet. */
export class FixStream {
  last: SeenFix | null = null;
  /** The latest fix began another stream than the ones before. */
  hasBegun = false;
  /** It did so by a jump. */
  hasJumped = false;
  /** The latest fix is older than the one before it. */
  isLate = false;
  private segment = 0;

  constructor(private readonly config: IntegrityConfig) {}

  /** The fix as one of its stream. A late one belongs to the present stream and changes nothing. */
  add(fix: Omit<SeenFix, 'segment'>, leapsAside: boolean): SeenFix {
    const { last, config } = this;
    this.hasBegun = this.hasJumped = false;
    this.isLate = last !== null && fix.tUs < last.tUs;
    if (this.isLate) return { ...fix, segment: this.segment };
    this.hasJumped = last !== null && (leapsAside || outOfReach(last, { ...fix, segment: 0 }, config));
    this.hasBegun = !last || fix.tUs - last.tUs > config.continuityUs || this.hasJumped;
    if (this.hasBegun) this.segment += 1;
    const seen = { ...fix, segment: this.segment };
    this.last = seen;
    return seen;
  }
}
