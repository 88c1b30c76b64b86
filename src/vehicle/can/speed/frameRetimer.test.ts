import { expect, test } from 'vitest';
import { FrameRetimer, retimeFrames } from './frameRetimer';

const PERIOD_US = 20_000;

/** Frames sent every 20 ms that arrive in bursts of five. */
const bursts = (count: number, startUs = 0) =>
  Array.from({ length: count }, (_, i) => ({
    id: 1,
    sentUs: startUs + i * PERIOD_US,
    tUs: startUs + (Math.floor(i / 5) * 5 + 5) * PERIOD_US,
  }));

test('frames that arrive in bursts get the even steps in which they were sent', () => {
  const frames = retimeFrames(bursts(300));
  const steps = frames.slice(101).map(({ tUs }, i) => tUs - frames[i + 100].tUs);
  expect(Math.min(...steps)).toBeGreaterThan(0.85 * PERIOD_US);
  expect(Math.max(...steps)).toBeLessThan(1.15 * PERIOD_US);
  for (const [i, { tUs }] of bursts(300).entries()) expect(frames[i].tUs).toBeLessThanOrEqual(tUs);
});

test('breaks in listening do not stretch the period', () => {
  const startsUs = [0, 1, 2, 3, 4].map(i => i * 1_300_000);
  const windows = startsUs.map(startUs => ({ endUs: startUs + 1_010_000 }));
  const frames = retimeFrames(
    startsUs.flatMap(startUs => bursts(50, startUs)),
    windows,
  );
  // The first burst after a break keeps its time of arrival.
  const steps = frames.slice(-45).map(({ tUs }, i) => tUs - frames[204 + i].tUs);
  expect(Math.min(...steps)).toBeGreaterThan(0.9 * PERIOD_US);
  expect(Math.max(...steps)).toBeLessThan(1.1 * PERIOD_US);
});

test('a frame is placed at most 300 ms before it came, and a silence starts anew', () => {
  const retimer = new FrameRetimer();
  for (let i = 0; i < 50; i++) retimer.retime(1, i * PERIOD_US);
  const lastUs = 49 * PERIOD_US;
  expect(retimer.retime(1, lastUs + 450_000)).toBe(lastUs + 150_000);
  expect(retimer.retime(1, lastUs + 2_000_000)).toBe(lastUs + 2_000_000);
});
