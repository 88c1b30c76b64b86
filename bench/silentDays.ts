/** Days on which the car falls silent. All times are seconds since the drive began. */

export interface SilentDay {
  /** What nobody hears from `fromS` to `toS`: the car alone, or everything, since the app sleeps or is gone. */
  lost: 'car' | 'asleep' | 'killed';
  fromS: number;
  toS: number;
  /** There was never an adapter. */
  noAdapter?: true;
  /** The silence begins as the car pulls away from a stop, as when its engine is started there. */
  pullsAway?: true;
}

/** Enough to learn the car's speed scale, the lag of the fixes and the heading. */
const FROM_S = 180;

function silent(forS: number, how: Partial<SilentDay> = {}): (seed: number) => SilentDay {
  // Now in a turn, now at a light, now on a straight.
  return seed => ({ lost: 'car', fromS: FROM_S + 11 * seed, toS: FROM_S + 11 * seed + forS, ...how });
}

export const SILENT_DAYS = {
  'adapter silent for 15 s': silent(15),
  'adapter silent for 30 s': silent(30),
  'adapter silent for 60 s': silent(60),
  'adapter silent for 45 s as the car pulls away': silent(45, { pullsAway: true }),
  'phone asleep for 20 s': silent(20, { lost: 'asleep' }),
  'phone asleep for 60 s': silent(60, { lost: 'asleep' }),
  'app killed for 20 s': silent(20, { lost: 'killed' }),
  'no adapter at all': silent(120, { noAdapter: true }),
} satisfies Record<string, (seed: number) => SilentDay>;

export type SilentDayName = keyof typeof SILENT_DAYS;
