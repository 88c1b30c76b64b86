/** Whether the dot is fooled or loses the car on bad days: spoofers, hands, small cars, and maps that err. */
import { join } from 'node:path';
import { BAD_DAYS, type BadDayName } from './accuracyBadDays';
import type { BadDriveResult, BadDriveTask } from './accuracyBadDrive';
import { chosenDays, chosenDrives, drivesPerCity } from './chosenDrives';
import { inParallel } from './parallel';
import { table } from './table';

const DRIVES_PER_CITY = drivesPerCity(6);

const TITLES = {
  both: 'Bad days, with the road graph and an adapter',
  adapter: 'The same where there is no map',
  map: 'The same with the road graph, in a car without an adapter',
  neither: 'The same with neither',
};
type With = keyof typeof TITLES;
/** Such names in the setting WITH choose among the tables: what the phone has. */
const TABLES = (process.env.WITH?.split(',') ?? Object.keys(TITLES)) as With[];

export default async function badDays(): Promise<void> {
  const days = chosenDays(BAD_DAYS);
  // Without fixes and a map, or an adapter, there is little to tell.
  const seen = days.filter(day => !day.startsWith('no fixes'));
  for (const table of TABLES) {
    const chosen = table === 'both' ? days : seen;
    if (chosen.length > 0) await drive(chosen, table);
  }
}

async function drive(days: BadDayName[], has: With): Promise<void> {
  const map = has === 'both' || has === 'map';
  const adapter = has === 'both' || has === 'adapter';
  const tasks = chosenDrives(days, DRIVES_PER_CITY).map(
    (chosen): BadDriveTask => ({ ...chosen, map, adapter }),
  );
  const drives = await inParallel<BadDriveTask, BadDriveResult>(
    join(import.meta.dirname, 'accuracyBadDrive.ts'),
    tasks,
  );
  table(
    `${TITLES[has]}: ${2 * DRIVES_PER_CITY} drives each`,
    days.map(day =>
      row(
        day,
        drives.filter((_, i) => tasks[i].day === day),
      ),
    ),
  );
}

function row(day: BadDayName, drives: BadDriveResult[]): Record<string, string> {
  const errors = drives.flatMap(({ errorsM }) => errorsM).sort((a, b) => a - b);
  const mean = (read: (drive: BadDriveResult) => number) =>
    drives.reduce((sum, drive) => sum + read(drive), 0) / drives.length;
  const sorted = (read: (drive: BadDriveResult) => number) => drives.map(read).sort((a, b) => a - b);
  const spread = (values: number[]) =>
    `${values[Math.floor(0.9 * (values.length - 1))]} / ${values.at(-1)} s`;
  const attacked = BAD_DAYS[day](1).toS < BAD_DAYS[day](1).driveS && BAD_DAYS[day](1).toS > 60;
  return {
    day,
    'right street': percent(
      mean(drive => drive.onRoad),
      1,
    ),
    median: `${errors[errors.length >> 1].toFixed(0)} m`,
    worst: `${errors.at(-1)!.toFixed(0)} m`,
    'fooled 90 % / worst': spread(sorted(drive => drive.fooledS)),
    'trusted again after': attacked ? spread(sorted(drive => drive.backS)) : '–',
    'true fixes refused': percent(
      mean(drive => drive.refused) /
        Math.max(
          1,
          mean(drive => drive.trueFixes),
        ),
      2,
    ),
    'off by 3 claims': percent(
      mean(drive => drive.overclaimed),
      2,
    ),
  };
}

function percent(share: number, digits: number): string {
  return `${(100 * share).toFixed(digits)} %`;
}
