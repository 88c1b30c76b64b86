import { hypot } from '../../geo/portableMath';

/** Two jumps that differ by no more undo each other: the errors of four fixes. */
const SAME_JUMP_M = 60;

/** A way over the ground, in metres. */
export interface Offset {
  e: number;
  n: number;
}

export function undoes(jump: Offset, other: Offset | null): boolean {
  return other !== null && hypot(jump.e + other.e, jump.n + other.n) <= SAME_JUMP_M;
}

/**
 * Fixes that jump aside and then move like the car are believed in the end. When they jump back by as much, the ones between the
 * two jumps were false: those before and after tell of the same drive.
 */
export class BelievedJump {
  /** The latest jump, on trial. */
  private latest: Offset | null = null;
  private believed: Offset | null = null;

  /** Takes by how much fixes jump from where the car should be. Tells whether that undoes the believed jump. */
  isUndoneBy(jump: Offset): boolean {
    const undone = undoes(jump, this.believed);
    this.latest = undone ? null : jump;
    if (undone) this.believed = null;
    return undone;
  }

  /** Fixes are believed again: those after the jump if they have `provenThemselves`, else the ones before it. */
  end(provenThemselves: boolean): void {
    if (provenThemselves) this.believed = this.latest;
    this.latest = null;
  }
}
