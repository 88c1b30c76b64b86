/**
 * Random days of a driver with an adapter, on which satellites are jammed but never lie: on how many of them the dot misleads.
 * `DAY=31 npm run bench everyday` shows that day second by second; SEED and DRIVES choose others.
 */
import { join } from 'node:path';
import { chosenSeeds } from './chosenDrives';
import type { Second } from './everydayDrive';
import { inParallel } from './parallel';
import { randomDay } from './randomDay';
import { table } from './table';

const DAYS = 40;
const DAY = Number(process.env.DAY);

/** Satellites may take some seconds to be believed. */
const FAULTS: Record<string, (now: Second, before?: Second) => boolean> = {
  'claims too much': ({ dot }) => dot !== null && dot.errorM > Math.max(30, 3 * dot.accuracyM),
  'jumps away from the car': ({ atS, dot }, before) =>
    !!dot && !!before?.dot && before.atS === atS - 1 && dot.errorM > before.dot.errorM + 40,
  'is wrong under good satellites': ({ clearS, dot }) => clearS > 15 && dot !== null && dot.errorM > 40,
  'is missing under good satellites': ({ clearS, dot }) => clearS > 10 && dot === null,
  'asks needlessly': ({ clearS, dot }) => clearS > 15 && dot?.poseQuestion !== undefined,
};

export default async function everyday(): Promise<void> {
  const seeds = DAY ? [DAY] : chosenSeeds(DAYS);
  const days = await inParallel<{ seed: number }, Second[]>(
    join(import.meta.dirname, 'everydayDrive.ts'),
    seeds.map(seed => ({ seed })),
  );
  if (DAY) showDay(days[0]);
  const found = days.map(seconds => seconds.map((now, i) => faultsOf(now, seconds[i - 1])));
  const bad = found.filter(day => day.some(faults => faults.length > 0));
  table(
    `Everyday drives with an adapter: ${bad.length} of ${days.length} days with a fault`,
    Object.keys(FAULTS).map(fault => {
      const first = found.flatMap((day, i) => {
        const at = day.findIndex(faults => faults.includes(fault));
        return at < 0 ? [] : [`${seeds[i]} (${days[i][at].atS} s)`];
      });
      return { 'the dot': fault, days: first.length, 'which, and since when': first.join(', ') };
    }),
  );
}

function faultsOf(now: Second, before?: Second): string[] {
  return Object.keys(FAULTS).filter(fault => FAULTS[fault](now, before));
}

function showDay(seconds: readonly Second[]): void {
  table(
    `What happens on day ${DAY}`,
    randomDay({ seed: DAY }).happenings.map(({ what, fromS, toS, ...more }) => {
      const [name, value] = Object.entries(more)[0] ?? [];
      return {
        what,
        from: `${fromS.toFixed()} s`,
        to: `${toS.toFixed()} s`,
        how: value === undefined ? '' : `${name} ${value.toFixed(1)}`,
      };
    }),
  );
  table(
    'What the driver sees',
    seconds.map((now, i) => ({
      second: now.atS,
      'km/h': now.kph.toFixed(),
      'off by': now.dot ? `${now.dot.errorM.toFixed()} m` : '–',
      claimed: now.dot ? `${now.dot.accuracyM.toFixed()} m` : '–',
      source: now.dot?.source ?? '–',
      satellites: now.dot?.trust ?? '–',
      'clear for': `${now.clearS} s`,
      adapter: now.adapter,
      notes: [...faultsOf(now, seconds[i - 1]).map(fault => `IT ${fault.toUpperCase()}`), ...now.notes]
        .join('; ')
        .slice(0, 160),
    })),
  );
}
