import { expect, it } from 'vitest';
import { LocalFrame } from '../../geo/frame';
import { DEFAULT_INTEGRITY_CONFIG } from './config';
import { StreamTrial } from './streamTrial';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });

it.each([
  ['moves like the car', true, { readsHigh: 0, turns: false, taught: 1 }],
  ['moves like a car whose speed reads high', true, { readsHigh: 0.15, turns: true, taught: 0.87 }],
  ['moves like such a car, which nobody knows', false, { readsHigh: 0.15, turns: true, taught: 1 }],
  ['goes straight on as a drag has taught it', false, { readsHigh: 0.15, turns: false, taught: 0.87 }],
])('over two kilometres a stream that %s proves itself: %s', (_, proves, { readsHigh, turns, taught }) => {
  const trial = new StreamTrial(0, taught, DEFAULT_INTEGRITY_CONFIG);
  for (let m = 0; m <= 3000; m += 10) {
    const [e, n] = turns && m > 800 ? [800, m - 800] : [m, 0];
    const tells = 1 + readsHigh;
    const track = { e: tells * e, n: tells * n, epoch: 1 };
    const place = frame.toCoordinate(e, n);
    const fix = {
      tUs: m * 1e5,
      ...place,
      sigmaM: 1,
      distanceM: tells * m,
      unknownSpeedS: 0,
      track,
      segment: 1,
    };
    trial.note(fix, true);
  }
  expect(3000 * (1 + readsHigh) - trial.best.fromM >= 2000).toBe(proves);
});
