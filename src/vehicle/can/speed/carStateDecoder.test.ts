import { expect, test } from 'vitest';
import type { CanProfile, Reader } from '../profiles/carProfile';
import { profileByKey } from '../profiles/matching';
import { signal, writeSignal } from '../profiles/signalCodec';
import { SIGNALS } from '../profiles/signalDatabase';
import { CarStateDecoder, type CarStateReading } from './carStateDecoder';

const EMPTY: CanProfile = {
  key: 'test',
  make: 'test',
  mapping: 'test',
  dbc: 'test',
  dbcOnly: false,
  speed: [],
  gear: [],
  steer: [],
  brake: [],
  yaw: [],
  ids: new Map(),
  speedIds: [],
};

const firstByte = (id: number): Reader<number> => ({ id, read: data => data[0] ?? Number.NaN });

/** The frames of a car as "seconds id byte", and what each tells. */
function story(profile: Partial<CanProfile>, frames: [tS: number, id: number, byte?: number][]) {
  const decoder = new CarStateDecoder({ ...EMPTY, ...profile });
  return frames.map(([tS, id, byte]) => {
    const readings = decoder.push(tS * 1e6, id, byte === undefined ? [] : [byte]);
    return readings.map(({ tUs, q, ...value }) => Object.values(value)[0]);
  });
}

test('a second field speaks only while the preferred one is silent', () => {
  const speed = [firstByte(1), firstByte(2)];
  expect(
    story({ speed }, [
      [0, 2, 20],
      [0.1, 1, 10],
      [0.2, 2, 20],
      // Too short to be read, but heard.
      [1, 1],
      [1.9, 2, 21],
      [2.1, 2, 22],
    ]),
  ).toEqual([[20], [10], [], [], [], [22]]);
});

test('the car brakes while any pedal signal of the last second says so', () => {
  const brake = [1, 2].map(id => ({ id, read: (data: ArrayLike<number>) => data[0] === 1 }));
  expect(
    story({ brake }, [
      [0, 1, 1],
      [0.5, 2, 0],
      [1.1, 2, 0],
    ]),
  ).toEqual([[true], [true], [false]]);
});

test('wheels in two messages count while both are fresh, and take their direction from a third signal', () => {
  const { msgs } = SIGNALS.dbcs.gm_global_a_powertrain_generated;
  const decoder = new CarStateDecoder(profileByKey('gm/global-a/gm_global_a_powertrain_generated')!);
  const send = (tS: number, name: string, values: Record<string, number>): CarStateReading[] => {
    const { id, size, sigs } = msgs[name];
    const data = new Array(size).fill(0);
    for (const [sig, value] of Object.entries(values)) writeSignal(signal(sigs[sig]), data, value);
    return decoder.push(tS * 1e6, id, data);
  };
  const front = { FLWheelSpd: 36, FRWheelSpd: 36 };
  const rear = { RLWheelSpd: 18, RRWheelSpd: 18 };
  const wheels = (readings: CarStateReading[]) =>
    readings.map(reading => reading.q === 'wheels' && reading.v.map(mps => Math.round(mps)));

  expect(send(0, 'EBCMWheelSpdFront', front)).toEqual([]);
  expect(wheels(send(0.1, 'EBCMWheelSpdRear', { ...rear, RLWheelDir: 2, RRWheelDir: 1 }))).toEqual([
    [-10, 10, -5, 5],
  ]);
  expect(send(0.25, 'EBCMWheelSpdRear', rear)).toEqual([]);
  expect(wheels(send(0.3, 'EBCMWheelSpdFront', front))).toEqual([[10, 10, 5, 5]]);
});
