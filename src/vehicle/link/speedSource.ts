import type { EngineStateMachine } from '../obd/engineState';
import { MOVING_KPH, type SpeedSample } from '../obd/samples';
import type { LinkFeed } from './feed';
import type { Line } from './line';

/** An OBD sample this close behind CAN speed says nothing new. */
const WITHHOLD_OBD_US = 300_000;
const SHOWN_AS_CAN_US = 3_000_000;
/** While CAN speed is this fresh and the car moves, nothing is polled. */
const CARRIES_US = 500_000;

/** The poller stands aside this long to let the bus be heard, when OBD shows a moving car. */
const TRIAL_US = 1_200_000;
const TRIAL_SPEED_AGE_US = 1_000_000;
const TRIAL_PAUSE_US = 10_000_000;

const STATS_PERIOD_US = 250_000;

/** Decides whether the speed comes from OBD polls or from the CAN bus, and passes it on. */
export class SpeedSource {
  private trusted = true;
  private lastCan: { tUs: number; raw: number } | null = null;
  private lastObd: { rxUs: number; raw: number } | null = null;
  private trialUntilUs: number | null = null;
  private trialFailedUs = -Infinity;
  private lastStatsUs = 0;

  constructor(
    private readonly feed: LinkFeed,
    private readonly line: Line,
    private readonly engine: EngineStateMachine,
  ) {}

  /** CAN speed may be used now. */
  get canPrimary(): boolean {
    const shadow = this.line.run?.shadow;
    return this.trusted && !!shadow && shadow.status.state !== 'failed';
  }

  /** What the last OBD sample says; a standing car may be about to fall asleep. */
  get movingByObd(): boolean {
    return (this.lastObd?.raw ?? 0) > 0;
  }

  canSpeedFresh(tUs: number, maxAgeUs: number): boolean {
    return this.canPrimary && this.lastCan !== null && tUs - this.lastCan.tUs <= maxAgeUs;
  }

  setCanTrusted(trusted: boolean): void {
    this.trusted = trusted;
    if (trusted) return;
    this.trialUntilUs = null;
    this.lastCan = null;
    if (this.feed.snapshot.speedFromCan) this.feed.update({ speedFromCan: false });
  }

  pushCanSpeed(sample: SpeedSample): void {
    if (!this.canPrimary || !this.line.run?.poller?.isRunning) return;
    this.lastCan = { tUs: sample.tUs, raw: sample.raw };
    this.engine.onSpeed(sample.tUs, Math.abs(sample.raw), true);
    this.take({ ...sample, source: 'can' });
  }

  /** Every speed sample, from either source. */
  take(sample: SpeedSample): void {
    if (sample.source !== 'can') {
      this.lastObd = { rxUs: sample.rxUs, raw: sample.raw };
      if (this.canSpeedFresh(sample.tUs, WITHHOLD_OBD_US)) {
        this.feed.update({ speedFromCan: true, ...this.statsDue(sample.rxUs) });
        return;
      }
    }
    this.feed.speed.emit(sample);
    this.feed.update({
      lastSpeed: sample,
      speedFromCan: this.canSpeedFresh(sample.tUs, SHOWN_AS_CAN_US),
      ...this.statsDue(sample.rxUs),
    });
  }

  /** Whether the poller must leave the bus alone: it cannot be heard while the adapter answers polls. */
  canCarriesSpeed(nowUs: number): boolean {
    const { lastCan, lastObd } = this;
    if (!this.canPrimary) {
      this.trialUntilUs = null;
      return false;
    }
    if (lastCan && this.canSpeedFresh(nowUs, CARRIES_US) && lastCan.raw >= MOVING_KPH) {
      this.trialUntilUs = null;
      return true;
    }
    if (this.trialUntilUs !== null) {
      if (nowUs < this.trialUntilUs) return true;
      this.trialUntilUs = null;
      this.trialFailedUs = nowUs;
      return false;
    }
    if (!lastObd || lastObd.raw < MOVING_KPH || nowUs - lastObd.rxUs > TRIAL_SPEED_AGE_US) return false;
    if (nowUs - this.trialFailedUs < TRIAL_PAUSE_US) return false;
    this.trialUntilUs = nowUs + TRIAL_US;
    return true;
  }

  /** The poll statistics, when the snapshot's are old enough to be worth replacing. */
  private statsDue(nowUs: number) {
    const poller = this.line.run?.poller;
    if (!poller || nowUs - this.lastStatsUs < STATS_PERIOD_US) return {};
    this.lastStatsUs = nowUs;
    return { stats: poller.stats.snapshot(nowUs) };
  }
}
