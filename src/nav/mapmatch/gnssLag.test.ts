/*
 * Simulates a drive at 20 ticks a second and checks what the lag estimator learns from it. Each
 * tick hands over the track point before any fix of the same time, because a fix can close a
 * window that needs track later than its fixes. The fixes show an older place on the true path, so
 * the expected lag is known exactly.
 */
import { describe, expect, it } from 'vitest';
import { LocalFrame } from '../geo/frame';
import { GnssLagEstimator, similarityResidual } from './gnssLag';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });

interface Drive {
  seconds: number;
  lagS: number;
  turnRate?: number;
  hAccM?: number;
}

/** How old the car's speed is when it comes. */
const SPEED_LATE_S = 0.35;
const speedAt = (s: number) => 12 + 6 * Math.sin(s / 5);

/** A car weaving through town, with fixes that come late. The track has a scale and a rotation of its own. */
function drive({ seconds, lagS, turnRate = 0.15, hAccM = 5 }: Drive): GnssLagEstimator {
  const estimator = new GnssLagEstimator();
  const path: [number, number][] = [];
  let [e, n, psi] = [0, 0, 2];
  const track = { e: 0, n: 0, psi: 0 };
  for (let tick = 0; tick <= seconds * 20; tick++) {
    path.push([e, n]);
    const told = 0.97 * speedAt(tick / 20 - SPEED_LATE_S);
    track.psi = psi - Math.PI / 2;
    estimator.onTrack(tick * 50_000, track, told);
    track.e += told * Math.sin(track.psi) * 0.05;
    track.n += told * Math.cos(track.psi) * 0.05;
    // One fix a second, from 2 s on: even a lag of 1.7 s then looks up tick 40 - 34 = 6, never a
    // negative one.
    if (tick % 20 === 0 && tick >= 40) {
      const [oldE, oldN] = path[Math.round(tick - lagS * 20)];
      estimator.onFix(tick * 50_000, frame.toCoordinate(oldE, oldN), hAccM, true);
    }
    psi += turnRate * Math.sin(tick / 160) * 0.05;
    e += speedAt(tick / 20) * Math.sin(psi) * 0.05;
    n += speedAt(tick / 20) * Math.cos(psi) * 0.05;
  }
  return estimator;
}

describe('GnssLagEstimator', () => {
  it.each([0, 0.35, 0.9])('finds a lag of %d s from the turns of a drive', lagS => {
    const estimate = drive({ seconds: 150, lagS }).estimate()!;
    expect(estimate.lagS).toBeCloseTo(lagS, 1);
    expect(estimate.rmsM).toBeLessThan(1);
  });

  // 75 s close only five windows, at 32, 42, 52, 62 and 72 s, and six are needed. A turn rate of
  // 0.01 swings the heading by at most 0.16 rad, below the π/6 a window needs.
  it.each<[string, Drive]>([
    ['too few turns', { seconds: 75, lagS: 0.3 }],
    ['a straight road', { seconds: 200, lagS: 0.3, turnRate: 0.01 }],
    ['inaccurate fixes', { seconds: 200, lagS: 0.3, hAccM: 10.5 }],
    ['a lag beyond the grid', { seconds: 200, lagS: 1.7 }],
  ])('says nothing after %s', (_, options) => {
    expect(drive(options).estimate()).toBeNull();
  });
});

it('similarityResidual sees shapes, not places, sizes or directions', () => {
  const shape = [0, 0, 10, 0, 10, 5, 20, 5];
  const moved = shape.flatMap((_, i) => (i % 2 ? [] : [3 - 2 * shape[i + 1], 7 + 2 * shape[i]]));
  expect(similarityResidual(shape, moved)).toBeCloseTo(0, 9);
  // Coinciding points cannot be scaled to fit, so the whole spread of the other list about (3, 4)
  // remains: 25 + 25.
  expect(similarityResidual([1, 1, 1, 1], [0, 0, 6, 8])).toBe(50);
});
