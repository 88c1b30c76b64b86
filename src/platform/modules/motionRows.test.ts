import { expect, test } from 'vitest';
import { type MotionReading, MotionRows } from './motionRows';

const ROW = 14;

function record(readings: MotionReading[], raw = false) {
  const batches: { motion: number[]; gyro: number[]; accel: number[] }[] = [];
  const rows = new MotionRows({ rateHz: 100, raw, batchMs: 100 }, batch => batches.push(batch));
  for (const reading of readings) rows.push(reading);
  const motion = batches.flatMap(batch => batch.motion);
  const column = (index: number) => motion.filter((_, i) => i % ROW === index);
  return { batches, column };
}

/** A turn whose rate grows by 1 rad/s a second, sampled every `stepMs`. */
const reading = (ms: number): MotionReading => ({
  tUs: ms * 1000,
  gyro: [0, 0, ms / 1000],
  userAccel: [1, 0, 0],
  gravity: [0, 0, -9.81],
});
const turn = (stepMs: number, toMs: number) => {
  return Array.from({ length: toMs / stepMs + 1 }, (_, i) => reading(i * stepMs));
};

test.each([16, 5, 40])('gives 100 rows a second from readings every %i ms', stepMs => {
  const { batches, column } = record(turn(stepMs, 2000));
  expect(batches.length).toBe(20);
  expect(batches.every(({ motion, gyro }) => motion.length === 10 * ROW && gyro.length === 0)).toBe(true);
  const [times, rates] = [column(0), column(3)];
  times.forEach((tUs, i) => {
    expect(tUs).toBe(i * 10_000);
    expect(rates[i]).toBeCloseTo(tUs / 1e6);
  });
});

test('gives the same rows as soon when readings wait for the one that ends their batch', () => {
  // The sensors pause, and one reading has a wrong time.
  const readings = [...turn(16, 2000), reading(60_000), ...turn(16, 3000).slice(150)];
  const play = (waits: boolean) => {
    const batches: { at: number; motion: number[] }[] = [];
    let at = 0;
    const options = { rateHz: 100, raw: false, batchMs: 100 };
    const rows = new MotionRows(options, ({ motion }) => batches.push({ at, motion }));
    const waiting: MotionReading[] = [];
    for (; at < readings.length; at++) {
      waiting.push(readings[at]);
      if (!waits || rows.isDue(readings[at].tUs)) for (const each of waiting.splice(0)) rows.push(each);
    }
    return batches;
  };
  expect(play(true)).toEqual(play(false));
});

test('gives the same rows when they are collected early, and then fewer at a time', () => {
  const batches: number[][] = [];
  const rows = new MotionRows({ rateHz: 100, raw: false, batchMs: 100 }, ({ motion }) =>
    batches.push(motion),
  );
  turn(16, 3000).forEach((each, i) => {
    rows.push(each);
    if (i === 20) rows.collect(1500);
    if (i === 70) rows.collect(100);
  });
  const { batches: even } = record(turn(16, 3000));
  expect(batches.flat()).toEqual(even.flatMap(({ motion }) => motion).slice(0, batches.flat().length));
  const lengths = batches.map(({ length }) => length / ROW);
  expect(lengths.slice(0, 6)).toEqual([10, 10, 10, 3, 80, 10]);
});

test('bridges no gap', () => {
  const { column } = record([
    ...turn(10, 100),
    ...turn(10, 200).map(({ tUs }) => reading(tUs / 1000 + 5000)),
  ]);
  const times = column(0).map(tUs => tUs / 1000);
  expect(times.filter(ms => ms > 100 && ms < 5000)).toEqual([]);
  expect(times.length).toBe(30);
});

test('one reading with a wrong time costs no more than a moment', () => {
  const readings = turn(10, 5000);
  readings[100] = reading(60_000);
  expect(record(readings).column(0).length).toBeGreaterThan(480);
});

test('adds raw rows, and the tilt as attitude', () => {
  const { batches, column } = record(turn(10, 100), true);
  expect(batches[0].accel.slice(0, 4)).toEqual([0, 1, 0, -9.81]);
  expect([10, 11, 12, 13].map(index => column(index)[0])).toEqual(
    [1, -0, 0, 0].map(value => expect.closeTo(value)),
  );
});
