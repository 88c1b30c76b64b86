import type { VerdictWord } from '../integrity/judge';
import { type Offset, undoes } from '../integrity/phone/wayBack';

/**
 * Fixes that jump aside and then move like the car are believed in the end. When they jump back by as much, the ones between the
 * two jumps were false: those before and after tell of the same drive.
 */
export class BelievedJump {
  /** The latest jump, on trial. */
  private latest: Offset | null = null;
  private believed: Offset | null = null;

  /** Notes the verdict on a fix that lies by `offset` from the dead reckoning. Tells whether it undoes the believed jump. */
  note({ verdict, verified }: { verdict: VerdictWord; verified?: true }, offset: Offset): boolean {
    if (verified) this.believed = this.latest;
    if (verdict === 'ok') this.latest = null;
    if (verdict !== 'jump') return false;
    const { believed } = this;
    const undone = believed !== null && undoes(offset, believed);
    this.latest = undone ? null : offset;
    if (undone) this.believed = null;
    return undone;
  }
}
