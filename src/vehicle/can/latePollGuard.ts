import { MOVING_KPH, type SpeedSample } from '../obd/samples';

const LATE_US = 2_000_000;
/** A longer silence is a lost link or a pause, not a poll that listening held up. */
const LOST_US = 10_000_000;
const LATE_POLLS_ALLOWED = 1;

/** Notices when listening to the CAN bus keeps the OBD speed of a moving car waiting. */
export class LatePollGuard {
  late = 0;
  private last: { rxUs: number; raw: number } | null = null;

  /** True when a poll came late once too often. */
  add({ rxUs, raw }: Pick<SpeedSample, 'rxUs' | 'raw'>): boolean {
    const { last } = this;
    this.last = { rxUs, raw };
    if (!last || last.raw < MOVING_KPH) return false;
    const gapUs = rxUs - last.rxUs;
    if (gapUs <= LATE_US || gapUs >= LOST_US) return false;
    return ++this.late > LATE_POLLS_ALLOWED;
  }
}
