/** What the dot claims while the car says nothing, and whether that is true. */
import { join } from 'node:path';
import { chosenDays, chosenDrives, drivesPerCity } from './chosenDrives';
import { inParallel } from './parallel';
import { SILENT_DAYS } from './silentDays';
import type { Claim, SilentDriveResult, SilentDriveTask } from './silentDrive';
import { table } from './table';

const DRIVES_PER_CITY = drivesPerCity(10);

export default async function silentDays(): Promise<void> {
  const days = chosenDays(SILENT_DAYS);
  const tasks = [false, true].flatMap(jammed =>
    chosenDrives(days, DRIVES_PER_CITY).map((drive): SilentDriveTask => ({ ...drive, jammed })),
  );
  const drives = await inParallel<SilentDriveTask, SilentDriveResult>(
    join(import.meta.dirname, 'silentDrive.ts'),
    tasks,
  );
  for (const jammed of [false, true]) {
    table(
      `A silent car ${jammed ? 'without' : 'with'} satellites, ${2 * DRIVES_PER_CITY} drives each: during it, and in the minute after`,
      days.map(day => ({
        day,
        ...summary(drives.filter((_, i) => tasks[i].day === day && tasks[i].jammed === jammed)),
      })),
    );
  }
}

function summary(drives: SilentDriveResult[]): Record<string, string> {
  const during = drives.flatMap(drive => drive.during);
  const after = drives.flatMap(drive => drive.after);
  const missing = drives.reduce((sum, drive) => sum + drive.missing, 0);
  return {
    'off by': spread(during, claim => claim.errorM),
    claimed: spread(during, claim => claim.claimedM),
    'off by 3 claims': overclaimed(during),
    'then off by': spread(after, claim => claim.errorM),
    'then claimed': spread(after, claim => claim.claimedM),
    'then by 3 claims': overclaimed(after),
    'no dot': share(missing, missing + during.length + after.length),
  };
}

/** Half of the time less, a tenth of it more. */
function spread(claims: Claim[], read: (claim: Claim) => number): string {
  if (claims.length === 0) return '–';
  const values = claims.map(read).sort((a, b) => a - b);
  const at = (part: number) => values[Math.floor(part * (values.length - 1))].toFixed(0);
  return `${at(0.5)} / ${at(0.9)} m`;
}

function overclaimed(claims: Claim[]): string {
  return share(claims.filter(({ errorM, claimedM }) => errorM > 3 * claimedM).length, claims.length);
}

function share(part: number, whole: number): string {
  return whole === 0 ? '–' : `${((100 * part) / whole).toFixed(1)} %`;
}
