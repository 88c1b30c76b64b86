import type { MotionTotals, PhoneMotion } from './phoneMotion';

/** A car can leave its last known place behind at this speed, … */
const DRIVEN_MPS = 15;
/** … and somebody on foot at this one. */
const CARRIED_MPS = 3;
/** Faster than this it was under way. */
const UNDER_WAY_MPS = 2;
/** Fixes come once a second, so a younger place is as new as any. */
const FRESH_S = 1.5;

/** The last that was heard of where the car is, and what the phone had felt until then. */
export interface LastNews {
  tUs: number;
  accuracyM: number;
  /** Unknown when the news told none. */
  speedMps?: number;
  motion: MotionTotals;
}

/**
 * How far the car may have come since. One that was under way drives on unless the phone lies still; one that stood, stands
 * until the phone's motion shows otherwise. 0 while the news is fresh.
 */
export function leftBehindM(
  { tUs, speedMps = 0, motion: then }: LastNews,
  motion: PhoneMotion,
  nowUs: number,
  isDoubtful = false,
): number {
  const now = motion.until(nowUs);
  const ageS = Math.max(0, nowUs - tUs) / 1e6;
  if (!isDoubtful && ageS < FRESH_S) return 0;
  if (Math.abs(speedMps) < UNDER_WAY_MPS) {
    return DRIVEN_MPS * (now.drivenS - then.drivenS) + CARRIED_MPS * (now.carriedS - then.carriedS);
  }
  return Math.max(DRIVEN_MPS, Math.abs(speedMps)) * Math.max(0, ageS - (now.stillS - then.stillS));
}
