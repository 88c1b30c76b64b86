import { expect, it } from 'vitest';
import { DrEkf } from '../ekf';
import { Rng } from '../particles/rng';
import { SpeedScales } from './speedScales';
import { SteadyFilter } from './steadyFilter';

const SPEED_MPS = 30;
const SIGMAS = { posSigma: 2, psiSigma: 0.01, speedSigma: 0.1 };
const PARAMS = { ksVar: 1e-6, bwVar: 1e-8 };

it('knows the heading better than a filter that sways with each fix, and follows it when the phone has turned', () => {
  const random = new Rng(1);
  const filterAt = (north: number, psi: number) =>
    new DrEkf({ east: 0, north, psi, speed: SPEED_MPS, ...SIGMAS, params: PARAMS });
  const steady = new SteadyFilter(filterAt(0, 0), 0.02);
  /** The car drives north, and the filter has it turned a little. */
  const headingAfter = (s: number, turnedRad: number) => {
    const n = s * SPEED_MPS;
    const filter = filterAt(n, turnedRad + 0.01 * random.gauss());
    const fix = {
      tUs: s * 1e6,
      distanceM: n,
      e: 2 * random.gauss(),
      n,
      sigmaM: 4,
      courseRad: null,
      scales: new SpeedScales(),
    };
    steady.predict(1, 0, 0.003);
    steady.follow(filter, fix, 0.01 * random.gauss());
    return steady.copyOf(filter).psi;
  };
  const headings = Array.from({ length: 120 }, (_, s) => Math.abs(headingAfter(s + 1, 0)));
  expect(Math.max(...headings.slice(30))).toBeLessThan(0.01);
  expect(headingAfter(121, 0.2)).toBeGreaterThan(0.15);
});
