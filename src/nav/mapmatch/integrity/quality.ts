import type { IntegrityConfig } from './config';

export interface NotedFix {
  tUs: number;
  hAccM: number;
  /** A satellite fix that the judge accepted. */
  usable: boolean;
  distanceM: number;
}

/** Whether good fixes keep coming. Trust is lost after some seconds without one and regained after a run of them. */
export class FixQuality {
  trusted = false;
  /** Time and odometer of the last good fix while trusted. */
  lastTrustedFixUs?: number;
  lastTrustedDistanceM?: number;

  private lastGoodUs = Number.NEGATIVE_INFINITY;
  private lastNotedUs = Number.NEGATIVE_INFINITY;
  private regainSinceUs: number | null = null;

  constructor(private readonly config: IntegrityConfig) {}

  note({ tUs, hAccM, usable, distanceM }: NotedFix): void {
    const { goodAccuracyM, regainAccuracyM, loseAfterUs, regainAfterUs } = this.config;
    const gapUs = tUs - this.lastNotedUs;
    this.lastNotedUs = tUs;
    const good = usable && hAccM <= goodAccuracyM;
    if (good) this.lastGoodUs = tUs;

    if (this.trusted) {
      this.lapse(tUs);
    } else if (usable && hAccM <= regainAccuracyM) {
      if (this.regainSinceUs === null || gapUs > loseAfterUs) this.regainSinceUs = tUs;
      // The very first good fix is believed at once: there is nothing yet that it could spoil.
      if (this.lastTrustedFixUs === undefined || tUs - this.regainSinceUs >= regainAfterUs) this.trust();
    } else {
      this.regainSinceUs = null;
    }

    if (this.trusted && good) {
      this.lastTrustedFixUs = tUs;
      this.lastTrustedDistanceM = distanceM;
    }
  }

  trust(): void {
    this.trusted = true;
    this.regainSinceUs = null;
  }

  lapse(tUs: number): void {
    if (!this.trusted || tUs - this.lastGoodUs <= this.config.loseAfterUs) return;
    this.trusted = false;
    this.regainSinceUs = null;
  }
}
