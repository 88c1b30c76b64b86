import type { NavEstimateRow } from '../../../triplog/rows';
import type { StoredPose } from '../calibrationStore';

/** Fixes put the car so far from where it was left: the driver is asked. */
interface Question {
  distanceM: number;
  bySatellites: boolean;
}

/** What is thought of the stored pose from which the navigator in use started. */
export class StartPose {
  status: NavEstimateRow['parkedPose'] = 'none';
  /** The navigator has yet to say whether it starts there. */
  isAwaited = false;
  /** The car stood there; otherwise it was under way. */
  wasParked = false;
  /** When it was last seen there, UTC ms. */
  savedAt = Number.NaN;
  /** Satellites have the car so far from where it was parked: until they have moved with it, it may be in either place. */
  awayM = 0;
  question: Question | null = null;
  /** The fixes are those of a phone that left the car, so the stored pose stays as it is. */
  isKept = false;

  started({ speedMps = 0, savedAt }: StoredPose): void {
    this.status = 'unverified';
    this.wasParked = speedMps === 0;
    this.savedAt = savedAt;
  }

  /** True for the first doubt. */
  doubted(question: Question): boolean {
    const isFirst = this.question === null;
    this.question = question;
    return isFirst;
  }

  judged(verdict: 'confirmed' | 'rejected'): void {
    this.status = verdict;
    this.question = null;
  }

  /** The driver placed the car, so it does not matter any more. */
  replaced(): void {
    this.status = 'none';
    this.question = null;
  }

  kept(): void {
    this.isKept = true;
    this.status = 'kept';
  }
}
