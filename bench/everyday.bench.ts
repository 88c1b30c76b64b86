/**
 * On how many random days the dot misleads: where satellites are jammed but never lie, where they lie for some minutes, and
 * where they do so in turns with the true ones.
 * `DAY=31 DAYS=lie npm run bench everyday` shows that day second by second; SEED and DRIVES choose others.
 */
import { join } from 'node:path';
import { speaksFromM } from '../src/services/position/dotReach';
import { chosenDays, chosenSeeds } from './chosenDrives';
import type { Second } from './everydayDrive';
import { inParallel } from './parallel';
import { type DayChoice, randomDay } from './randomDay';
import { table } from './table';

const DAYS = 40;
const DAY = Number(process.env.DAY);

type Faults = Record<string, (now: Second, before?: Second) => boolean>;

/** Satellites may take some seconds to be believed. */
const HONEST_FAULTS: Faults = {
  'claims too much': ({ dot }) => dot !== null && dot.errorM > Math.max(30, 3 * dot.accuracyM),
  'jumps away from the car': ({ atS, dot }, before) =>
    !!dot && !!before?.dot && before.atS === atS - 1 && dot.errorM > before.dot.errorM + 40,
  'is wrong under good satellites': ({ clearS, dot }) => clearS > 15 && dot !== null && dot.errorM > 40,
  'is missing under good satellites': ({ clearS, dot }) => clearS > 10 && dot === null,
  'is right, and in doubt under good satellites': ({ clearS, dot }) =>
    clearS > 15 && dot !== null && speaksFromM(dot) > 0 && dot.accuracyM > 3 * dot.errorM,
  'asks needlessly': ({ clearS, dot }) => clearS > 15 && dot?.poseQuestion !== undefined,
};

/** The dot may be off by as much as the car drove untold. */
const LIE_FAULTS: Faults = {
  'is at a false place, claiming to be right': ({ dot, untoldM = 0 }) =>
    dot !== null && dot.errorM > untoldM + Math.max(30, 3 * dot.accuracyM),
  'is missing though the place can be known': ({ dot, untoldM }) =>
    dot === null && untoldM !== undefined && untoldM < 20,
  'refuses true fixes after the lie': ({ clearS, dot }) => clearS > 15 && dot?.trust === 'UNTRUSTED',
};

/** It takes a moment to see through a lie: so many seconds of a fault don't count. */
const LIE_SEEN_S = 10;

const TABLES: Record<string, Omit<DayChoice, 'seed'>> = {
  'Everyday drives with an adapter': {},
  'The same days when satellites lie for some minutes': { satellitesLie: 'all the while', withAdapter: true },
  'When they take turns with the true ones': { satellitesLie: 'in turns', withAdapter: true },
  'When they lie, and there is no adapter': { satellitesLie: 'all the while', withAdapter: false },
  'When they take turns, and there is no adapter': { satellitesLie: 'in turns', withAdapter: false },
};

export default async function everyday(): Promise<void> {
  const titles = chosenDays(TABLES);
  const seeds = DAY ? [DAY] : chosenSeeds(DAYS);
  const choices = titles.flatMap(title => seeds.map((seed): DayChoice => ({ seed, ...TABLES[title] })));
  const days = await inParallel<DayChoice, Second[]>(join(import.meta.dirname, 'everydayDrive.ts'), choices);
  for (const title of titles) {
    showDays(title, choices.splice(0, seeds.length), days.splice(0, seeds.length));
  }
}

function showDays(title: string, choices: readonly DayChoice[], days: readonly Second[][]): void {
  const [faults, mostS] = TABLES[title].satellitesLie ? [LIE_FAULTS, LIE_SEEN_S] : [HONEST_FAULTS, 0];
  if (DAY) showDay(choices[0], days[0], faults);
  const rows = Object.keys(faults).map(fault =>
    days.flatMap((seconds, i) => {
      const wrong = seconds.filter((now, k) => faults[fault](now, seconds[k - 1]));
      return wrong.length > mostS
        ? [{ seed: choices[i].seed, sinceS: wrong[0].atS, forS: wrong.length }]
        : [];
    }),
  );
  const bad = new Set(rows.flat().map(({ seed }) => seed));
  table(
    `${title}: ${bad.size} of ${days.length} days with a fault${mostS ? ` of over ${mostS} s` : ''}`,
    rows.map((found, i) => ({
      'the dot': Object.keys(faults)[i],
      days: found.length,
      'in all': `${found.reduce((sum, { forS }) => sum + forS, 0)} s`,
      'which, and since when': found.map(({ seed, sinceS }) => `${seed} (${sinceS} s)`).join(', '),
    })),
  );
}

function showDay(choice: DayChoice, seconds: readonly Second[], faults: Faults): void {
  table(
    `What happens on day ${choice.seed}`,
    randomDay(choice).happenings.map(({ what, fromS, toS, ...more }) => ({
      what,
      from: `${fromS.toFixed()} s`,
      to: `${toS.toFixed()} s`,
      how: Object.entries(more)
        .map(([name, value]) => `${name} ${value?.toFixed(1) ?? '–'}`)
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
        ...Object.keys(faults)
          .filter(fault => faults[fault](now, seconds[i - 1]))
          .map(fault => `IT ${fault.toUpperCase()}`),
        ...now.notes,
      ]
        .join('; ')
        .slice(0, 160),
    })),
  );
}
