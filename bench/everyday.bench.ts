/**
 * On how many everyday drives the dot misleads. `kindsOfDay.ts` lists the rows: `DAYS=cells,snow SEED=101 DRIVES=40 npm run bench everyday`
 * takes two of them, and forty other drives each than usual; `DAY=31 DAYS=lies` shows the 31st of a row second by second.
 */
import { join } from 'node:path';
import { chosenDays, chosenSeeds } from './chosenDrives';
import { DOT_FAULTS, type DotFault, secondsWith } from './dotFaults';
import type { DriveTask, LivedDay } from './everydayDrive';
import { KINDS_OF_DAY, type KindName } from './kindsOfDay';
import { inParallel } from './parallel';
import { table } from './table';

const DAY = Number(process.env.DAY);

export default async function everyday(): Promise<void> {
  const kinds = chosenDays(KINDS_OF_DAY);
  const tasks = kinds.flatMap(kind =>
    (DAY ? [DAY] : chosenSeeds(KINDS_OF_DAY[kind].drives)).map((seed): DriveTask => ({ kind, seed })),
  );
  const days = await inParallel<DriveTask, LivedDay>(join(import.meta.dirname, 'everydayDrive.ts'), tasks);
  for (const [i, { kind }] of tasks.entries()) if (DAY) showDay(kind, days[i]);
  const found = tasks.flatMap((task, i) => faultsOf(task, days[i]));
  table(
    'Everyday drives',
    kinds.map(kind => {
      const drives = tasks.filter(task => task.kind === kind).length;
      const ofKind = found.filter(fault => fault.kind === kind);
      return {
        kind,
        'what happens': KINDS_OF_DAY[kind].what,
        'with a fault': `${new Set(ofKind.map(({ seed }) => seed)).size} of ${drives}`,
        'in all': `${ofKind.reduce((sum, { forS }) => sum + forS, 0)} s`,
        ...spread(days.filter((_, i) => tasks[i].kind === kind)),
      };
    }),
  );
  if (found.length > 0) showFaults(found);
}

/** Nine seconds of ten are better. */
function spread(days: readonly LivedDay[]): Record<string, string> {
  const dots = days.flatMap(({ seconds }) => seconds.flatMap(({ dot }) => dot ?? []));
  const most = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(0.9 * values.length)];
  return {
    'off by up to': `${most(dots.map(({ errorM }) => errorM))?.toFixed()} m`,
    'claimed up to': `${most(dots.map(({ accuracyM }) => accuracyM))?.toFixed()} m`,
  };
}

interface FaultyDrive extends DriveTask {
  fault: DotFault;
  sinceS: number;
  forS: number;
}

function faultsOf({ kind, seed }: DriveTask, { seconds }: LivedDay): FaultyDrive[] {
  const { faults, leastS } = KINDS_OF_DAY[kind];
  return faults.flatMap(fault => {
    const wrong = secondsWith(fault, seconds);
    return wrong.length > leastS ? [{ kind, seed, fault, sinceS: wrong[0].atS, forS: wrong.length }] : [];
  });
}

function showFaults(found: readonly FaultyDrive[]): void {
  const names = new Set(found.map(({ kind, fault }) => `${kind}: ${fault}`));
  table(
    'What the dot did there',
    [...names].map(name => {
      const drives = found.filter(({ kind, fault }) => name === `${kind}: ${fault}`);
      return {
        kind: drives[0].kind,
        'the dot': drives[0].fault,
        drives: drives.length,
        'in all': `${drives.reduce((sum, { forS }) => sum + forS, 0)} s`,
        'which, and since when': drives.map(({ seed, sinceS }) => `${seed} (${sinceS} s)`).join(', '),
      };
    }),
  );
}

function showDay(kind: KindName, { happenings, seconds }: LivedDay): void {
  table(
    `What happens on day ${DAY} of the kind "${kind}"`,
    happenings.map(({ what, fromS, toS, ...more }) => ({
      what,
      from: `${fromS.toFixed()} s`,
      // Times without an end have come as null from the other process.
      to: toS === null ? '–' : `${toS.toFixed()} s`,
      how: Object.entries(more)
        .map(([name, value]) => `${name} ${typeof value === 'number' ? value.toFixed(1) : (value ?? '–')}`)
        .join(', '),
    })),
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
      notes: [
        ...KINDS_OF_DAY[kind].faults
          .filter(fault => DOT_FAULTS[fault](now, seconds[i - 1]))
          .map(fault => `IT ${fault.toUpperCase()}`),
        ...now.notes,
      ]
        .join('; ')
        .slice(0, 160),
    })),
  );
}
