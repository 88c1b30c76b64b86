/**
 * On how many trips drivers are led badly who change the route, miss a turn or close the app on the way.
 * `TRIP=31 npm run bench guidance` tells that trip in full; SEED and DRIVES choose others, and
 * DAYS="adds a stop,has to stand" what happens on them.
 */
import { join } from 'node:path';
import { chosenDays, chosenSeeds } from './chosenDrives';
import type { JudgedTrip, TripChoice } from './guidanceDrive';
import { inParallel } from './parallel';
import { table } from './table';
import { HAPPENINGS } from './tripHappenings';
import { FAULTS } from './tripJudge';

const TRIPS = 120;
const TRIP = Number(process.env.TRIP);

export default async function guidance(): Promise<void> {
  const seeds = TRIP ? [TRIP] : chosenSeeds(TRIPS);
  const among = chosenDays(HAPPENINGS);
  if (among.length === 0) return;
  const trips = await inParallel<TripChoice, JudgedTrip>(
    join(import.meta.dirname, 'guidanceDrive.ts'),
    seeds.map(seed => ({ seed, among })),
  );
  if (TRIP) table(`What happens on trip ${TRIP}`, trips[0].notes);
  const bad = trips.filter(({ faults }) => faults.length > 0).length;
  table(
    `Random trips by ear: ${bad} of ${trips.length} with a fault`,
    FAULTS.map(fault => {
      const found = trips.flatMap(({ faults }, i) => {
        const first = faults.find(one => one.fault === fault);
        return first ? [`${seeds[i]} (${first.atS} s)`] : [];
      });
      return { 'the driver': fault, trips: found.length, 'which, and since when': found.join(', ') };
    }),
  );
}
