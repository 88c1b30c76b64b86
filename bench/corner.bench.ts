/** How often the guidance goes on to the next turn while a car without an adapter waits before one. SEED and DRIVES choose the trips. */
import { join } from 'node:path';
import { chosenDays, chosenSeeds } from './chosenDrives';
import type { CornerTask, Wait } from './cornerDrive';
import { inParallel } from './parallel';
import { table } from './table';

const TRIPS = 100;

/** By so many metres on each axis satellites let the car wander. */
const DRIFTS_M = { 'good satellites': 5, 'poor satellites': 10 };

export default async function corner(): Promise<void> {
  const seeds = chosenSeeds(TRIPS);
  const satellites = chosenDays(DRIFTS_M);
  if (satellites.length === 0) return;
  const trips = await inParallel<CornerTask, Wait[]>(
    join(import.meta.dirname, 'cornerDrive.ts'),
    satellites.flatMap(which => seeds.map(seed => ({ seed, driftM: DRIFTS_M[which] }))),
  );
  table(
    'Waits of 45 s right before a turn, without an adapter',
    satellites.map(which => {
      const waits = trips.splice(0, seeds.length).flat();
      const shown = waits.filter(({ shownS }) => shownS > 0);
      return {
        with: which,
        waits: waits.length,
        'the next turn is shown': shown.length,
        'in all': `${shown.reduce((sum, { shownS }) => sum + shownS, 0)} s`,
        'and told': waits.filter(({ isTold }) => isTold).length,
      };
    }),
  );
}
