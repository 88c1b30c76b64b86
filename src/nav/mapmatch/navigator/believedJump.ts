import { hypot } from '../../geo/portableMath';
import type { VerdictWord } from '../integrity/judge';

/** Two jumps that differ by no more undo each other: the errors of four fixes. */
const SAME_JUMP_M = 60;

interface Offset {
  e: number;
  n: number;
}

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
    const undone = believed !== null && hypot(offset.e + believed.e, offset.n + believed.n) <= SAME_JUMP_M;
    this.latest = undone ? null : offset;
    if (undone) this.believed = null;
    return undone;
  }
}
