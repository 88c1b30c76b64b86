/** How far the dot is off without satellites: in simulated city drives, with good and poor phones, and in a recorded minute. */
import { join } from 'node:path';
import { bearingRad, haversineM } from '../src/nav/geo/geodesy';
import type { AccuracyTask, Reading, Way } from './accuracyDrive';
import type { PhoneDriveTask } from './accuracyPhoneDrive';
import { CITIES } from './cityRoads';
import { inParallel } from './parallel';
import { integratePlainly } from './plainIntegration';
import { inOrder, recordedMinute } from './recordedMinute';
import { replay } from './replay';
import { table } from './table';

const DRIVES_PER_CITY = 8;
const PHONE_DRIVES_PER_CITY = 4;
const JAM_MIN = 10;

const WAYS: Record<Way, string> = {
  plain: 'plain integration',
  alone: 'dead reckoning',
  roads: 'with the road graph',
};

const SPEEDS: Record<AccuracyTask['speed'], string> = {
  obd: 'OBD, whole km/h',
  wheels: 'four wheels',
};
const speeds = Object.keys(SPEEDS) as AccuracyTask['speed'][];

/** What the phone's gyroscope reads at rest, °/s. */
const GYROSCOPES: Record<string, PhoneDriveTask['atRestDegps']> = {
  good: 0,
  'reads 1°/s at rest': 1,
  none: null,
};

export default async function accuracy(): Promise<void> {
  await simulatedDrives();
  await phonesAndAdapters();
  recorded();
}

async function simulatedDrives(): Promise<void> {
  const tasks = speeds.flatMap(speed => cityDrives(speed, DRIVES_PER_CITY));
  const drives = await inParallel<AccuracyTask, Reading[]>(
    join(import.meta.dirname, 'accuracyDrive.ts'),
    tasks,
  );
  const rows = speeds.flatMap(speed =>
    drives[0].flatMap(({ minutes }, m) => {
      const readings = drives.filter((_, i) => tasks[i].speed === speed).map(drive => drive[m]);
      return (Object.keys(WAYS) as Way[]).map(way => {
        const errors = readings.map(({ errorM }) => errorM[way]);
        const shares = readings.map(({ errorM, drivenM }) => errorM[way] / drivenM);
        const onRoad = readings.reduce((sum, reading) => sum + reading.onRoad[way], 0) / readings.length;
        return {
          'car speed': SPEEDS[speed],
          'no fix for': `${minutes} min`,
          position: WAYS[way],
          median: metres(quantile(errors, 0.5)),
          '90 %': metres(quantile(errors, 0.9)),
          'of the way': percent(quantile(shares, 0.5), 1),
          'on the true road': percent(onRoad, 0),
        };
      });
    }),
  );
  table(`Position error without satellites, ${2 * DRIVES_PER_CITY} drives in ${CITIES.join(' and ')}`, rows);
}

/** Better hardware must never give a worse dot: no row may be plainly worse than one with a poorer phone or adapter. */
async function phonesAndAdapters(): Promise<void> {
  const kinds = Object.entries(GYROSCOPES).flatMap(([gyroscope, atRestDegps]) =>
    speeds.map(speed => ({ gyroscope, atRestDegps, speed })),
  );
  const drives = await inParallel<PhoneDriveTask, number[]>(
    join(import.meta.dirname, 'accuracyPhoneDrive.ts'),
    kinds.flatMap(({ speed, atRestDegps }) =>
      cityDrives(speed, PHONE_DRIVES_PER_CITY).map(drive => ({ ...drive, atRestDegps, jamMin: JAM_MIN })),
    ),
  );
  const perKind = CITIES.length * PHONE_DRIVES_PER_CITY;
  table(
    `Position error during a jam of ${JAM_MIN} minutes, with the road graph, ${perKind} drives in ${CITIES.join(' and ')}`,
    kinds.map(({ gyroscope, speed }, i) => {
      const errorsM = drives.slice(i * perKind, (i + 1) * perKind).flat();
      return {
        "phone's gyroscope": gyroscope,
        'car speed': SPEEDS[speed],
        median: metres(quantile(errorsM, 0.5)),
        '90 %': metres(quantile(errorsM, 0.9)),
      };
    }),
  );
}

function cityDrives(speed: AccuracyTask['speed'], perCity: number): AccuracyTask[] {
  return CITIES.flatMap(city => Array.from({ length: perCity }, (_, i) => ({ city, speed, seed: i + 1 })));
}

/** The recorded receiver reports its speed at once, unlike a phone's. */
const CAR_RECEIVER = { gnssSpeedLagS: 0 };

function recorded(): void {
  const { motion, obd, wheels, fixes, truth } = recordedMinute();
  const [start, end] = [truth[0], truth[truth.length - 1]];
  const headingRad = bearingRad(start, truth[10]);
  const position = { ...start, headingRad, posSigmaM: 3, headingSigmaRad: 0.02 };
  const miss = (inputs: ReturnType<typeof inOrder>, options: Omit<Parameters<typeof replay>[1], 'roads'>) =>
    metres(haversineM(replay(inputs, { roads: null, config: CAR_RECEIVER, ...options }).estimate()!, end));
  const halfway = fixes.filter(({ tUs }) => tUs < start.tUs + 30e6);

  table(
    'End error on a recorded minute, 1.0 km, no road graph',
    Object.entries({ 'OBD, whole km/h': obd, 'four wheels': wheels }).map(([speed, readings]) => {
      const inputs = inOrder(motion, readings);
      return {
        'car speed': speed,
        'plain integration': metres(haversineM(integratePlainly(inputs, { ...start, headingRad }), end)),
        'dead reckoning': miss(inputs, { position }),
        'after 30 s with fixes': miss(inOrder(inputs, halfway), {}),
      };
    }),
  );
}

function quantile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(share * (values.length - 1))];
}

function metres(value: number): string {
  return `${value < 10 ? value.toFixed(1) : value.toFixed(0)} m`;
}

function percent(share: number, digits: number): string {
  return `${(100 * share).toFixed(digits)} %`;
}
