import type { CanFrame, CanWindow } from '../../monitor/frames';
import type { SpeedSample } from '../../obd/samples';
import { LatePollGuard } from '../latePollGuard';
import type { FoundSpeed } from '../profiles/foundSpeed';
import { FrameRetimer } from '../speed/frameRetimer';
import { SpeedFieldFinder } from './speedFieldFinder';

const SILENCE_US = 3_000_000;

/** One stretch of listening to a few ids for the car's speed. */
export class SearchBatch {
  private readonly finder: SpeedFieldFinder;
  private readonly retimer = new FrameRetimer();
  private readonly late = new LatePollGuard();
  private heard = false;
  private heardInWindow = false;
  private silentUs = 0;

  constructor(
    readonly ids: number[],
    readonly startUs: number,
  ) {
    this.finder = new SpeedFieldFinder(ids);
  }

  get latePolls(): number {
    return this.late.late;
  }

  addFrames(frames: CanFrame[]): void {
    for (const { id, data, rxUs } of frames) {
      if (!this.ids.includes(id)) continue;
      this.heard = true;
      this.heardInWindow = true;
      this.finder.addFrame(id, this.retimer.retime(id, rxUs), data);
    }
  }

  /** Null: search on. `found` is null when none of the ids carries the speed. */
  addObd(sample: SpeedSample): 'late polls' | { found: FoundSpeed | null } | null {
    if (this.late.add(sample)) return 'late polls';
    this.finder.addObd(sample.tUs, sample.raw);
    return this.finder.judge();
  }

  /** Gives how the ids stayed silent once that has lasted too long. `awake`: the car should be sending. */
  endWindow({ startUs, endUs }: CanWindow, awake: boolean): string | null {
    this.retimer.break();
    if (this.heardInWindow) this.silentUs = 0;
    // A window that was open for other ids may end only now.
    else if (awake) this.silentUs += Math.max(0, endUs - Math.max(startUs, this.startUs));
    this.heardInWindow = false;
    if (this.silentUs < SILENCE_US) return null;
    const seconds = `${(this.silentUs / 1_000_000).toFixed(1)} s of listening`;
    return this.heard ? `silent for ${seconds} after being heard` : `not heard in ${seconds}`;
  }
}
