import { cos, sin } from '../../geo/portableMath';

/**
 * Sine and cosine of one heading after the other. All particles on a stretch of road face the same way, and come one after the
 * other, so most need no new ones.
 */
export class Facing {
  private headingRad = Number.NaN;
  sin = Number.NaN;
  cos = Number.NaN;

  turnTo(headingRad: number): void {
    if (headingRad === this.headingRad) return;
    this.headingRad = headingRad;
    this.sin = sin(headingRad);
    this.cos = cos(headingRad);
  }
}
