import { expect, it } from 'vitest';
import { LocalFrame } from '../../geo/frame';
import { DEFAULT_INTEGRITY_CONFIG } from './config';
import { FirstKilometre } from './firstKilometre';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });

it.each([
  ['a speedometer that reads 12 % high', 0, 0.89, false, 1],
  ['a drag back along the road', 0, 0.85, true, 1],
  ['a drag back that begins after 300 m', 300, 0.88, true, 1],
  ['a drag ahead', 0, 1.08, true, 1],
  ['a car that is known to read high', 0, 0.85, false, 0.86],
])(
  'after %s, which from %i m on leaves the fixes %f of the way driven, finds them false: %s',
  (_, fromM, share, leave, scale) => {
    const first = new FirstKilometre(DEFAULT_INTEGRITY_CONFIG);
    const left = Array.from({ length: 95 }, (_, s) => {
      const drivenM = 10 * s;
      const fix = {
        tUs: s * 1e6,
        ...frame.toCoordinate(drivenM - (1 - share) * Math.max(0, drivenM - fromM), 0),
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
