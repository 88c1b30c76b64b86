import { speaksFromM } from '../../position/dotReach';
import type { ShownPosition } from '../../position/shownPosition';
import type { GuidanceStep } from '../routeSnapshot';

/** Whether the newest plan begins where the car is. Each doubt about that leads to one new plan at most. */
export class PlanOrigin {
  /** Nobody knew where the car is when the plan was to begin there. */
  isGuess = false;
  /** The driver has placed the car since, and no plan knows of it yet. */
  private isPlacedAnew = false;
  private placedAt: number | undefined;

  constructor(position: ShownPosition | null) {
    this.placedAt = position?.manual?.placedAt;
  }

  planned(position: ShownPosition | null): void {
    this.isGuess = position === null || speaksFromM(position) > 0;
  }

  moved(position: ShownPosition | null): void {
    const placedAt = position?.manual?.placedAt;
    if (placedAt === undefined || placedAt === this.placedAt) return;
    this.placedAt = placedAt;
    this.isPlacedAnew = true;
  }

  /** Settles a doubt by where the car is found now. True when the plan began elsewhere. */
  settle(state: GuidanceStep['state']): boolean {
    if (this.isPlacedAnew) {
      this.isPlacedAnew = false;
      return state !== 'on' && state !== 'arrived';
    }
    if (!this.isGuess || state === 'unsure') return false;
    this.isGuess = false;
    return state === 'leaving' || state === 'off';
  }
}
