import { expect, it } from 'vitest';
import { LocalFrame } from '../../geo/frame';
import { DEFAULT_INTEGRITY_CONFIG } from './config';
import { FirstKilometre } from './firstKilometre';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });

it.each([
  ['a speedometer that reads high', 0.92, 1, false],
  ['a drag back along the road', 0.85, 1, true],
  ['a drag ahead', 1.08, 1, true],
  ['a car that is known to read high', 0.85, 0.86, false],
])(
  'after %s, which leaves the fixes %f of the way driven, finds them false: %s',
  (_, share, scale, leave) => {
    const first = new FirstKilometre(DEFAULT_INTEGRITY_CONFIG);
    const left = Array.from({ length: 95 }, (_, s) => {
      const drivenM = 10 * s;
      const fix = {
        tUs: s * 1e6,
        ...frame.toCoordinate(share * drivenM, 0),
        sigmaM: 1,
        distanceM: drivenM,
        unknownSpeedS: 0,
        track: { e: drivenM, n: 0, epoch: 1 },
        segment: 1,
      };
      const found = first.leftBy(fix, Math.PI / 2, scale);
      first.note(fix);
      return found !== null;
    });
    expect(left.includes(true)).toBe(leave);
  },
);
