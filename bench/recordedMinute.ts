import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { rad } from '../src/nav/geo/angle';
import { type LatLon, LocalFrame } from '../src/nav/geo/frame';
import type { NavInput } from '../src/nav/mapmatch/host/navigatorHost';

/** Where recorded drives are moved to: the position engine works nowhere but in Ukraine. */
export const KYIV = new LocalFrame({ lat: 50.45, lon: 30.52 });
const STANDARD_GRAVITY = 9.81;

export interface RecordedMinute {
  motion: NavInput[];
  /** As the standard car answer gives it: whole km/h, twice a second. */
  obd: NavInput[];
  /** Wheel samples and the exact speed that comes with them. */
  wheels: NavInput[];
  fixes: NavInput[];
  truth: (LatLon & { tUs: number })[];
}

/** A minute of real driving, moved to Kyiv. */
export function recordedMinute(): RecordedMinute {
  const truth = fixtureRows('comma2k19/truth.csv');
  const there = new LocalFrame({ lat: truth[0][1], lon: truth[0][2] });
  const moved = (lat: number, lon: number) => KYIV.toCoordinate(...there.toEnu({ lat, lon }));

  const wheels = fixtureRows('comma2k19/wheels.csv').map(([ms, ...speeds]) => {
    const wheelsMps = speeds as [number, number, number, number];
    return { tUs: timeUs(ms), wheelsMps, speedMps: speeds.reduce((sum, v) => sum + v, 0) / 4 };
  });
  return {
    motion: fixtureRows('comma2k19/motion.csv').map(
      ([ms, rollRight, pitchUp, yawRight, forward, right, down]) => {
        const tUs = timeUs(ms);
        // A phone lying face up with its top to the front: right, forward, up.
        const imu = {
          tUs,
          gyro: [pitchUp, rollRight, -yawRight] as const,
          gravity: [0, 0, -STANDARD_GRAVITY] as const,
          userAccel: [-right, -forward, down + STANDARD_GRAVITY] as const,
        };
        return { tUs, imu };
      },
    ),
    obd: wheels
      .filter((_, i) => i % 5 === 0)
      .map(({ tUs, speedMps }) => {
        const rawKph = Math.round(speedMps * 3.6);
        return { tUs, obd: { tUs, rawKph, speedMps: rawKph / 3.6 } };
      }),
    wheels: wheels.flatMap(sample => [
      { tUs: sample.tUs, wheels: sample },
      {
        tUs: sample.tUs,
        obd: {
          tUs: sample.tUs,
          rawKph: sample.speedMps * 3.6,
          speedMps: sample.speedMps,
          source: 'can' as const,
        },
      },
    ]),
    fixes: fixtureRows('comma2k19/fixes.csv').map(([ms, lat, lon, speedMps, course]) => {
      const tUs = timeUs(ms);
      const courseRad = rad(course);
      const fix = {
        tUs,
        ...moved(lat, lon),
        hAccM: 5,
        speedMps,
        speedAccMps: 0.3,
        courseRad,
        courseAccRad: 0.05,
      };
      return { tUs, fix };
    }),
    truth: truth.map(([ms, lat, lon]) => ({ tUs: timeUs(ms), ...moved(lat, lon) })),
  };
}

export function inOrder(...streams: NavInput[][]): NavInput[] {
  return streams.flat().sort((a, b) => a.tUs - b.tUs);
}

function timeUs(ms: number): number {
  return 1_000_000 + ms * 1000;
}

/** The figures of a table among the fixtures, without its heading. */
export function fixtureRows(file: string): number[][] {
  const [, ...lines] = readFileSync(join(import.meta.dirname, 'fixtures', file), 'utf8')
    .trim()
    .split('\n');
  return lines.map(line => line.split(',').map(Number));
}
