/*
 * Drives a simulated car straight north at one step, one fix and one newly built filter per
 * second, and hands back the first slip that the witnesses report, or null after 100 s.
 */
import { describe, expect, it } from 'vitest';
import { DrEkf } from '../ekf';
import { DEFAULT_WITNESS_CONFIG, type Slip, Witnesses } from './witnesses';

const SPEED_MPS = 20;

/** A car drives north; a second witness, called after a minute, believes that it turned by `turnedRad`. */
function drive({ turnedRad = 0, draggedMps = 0 }): Slip | null {
  const witnesses = new Witnesses(DEFAULT_WITNESS_CONFIG);
  let slip: Slip | null = null;
  for (let s = 0; s <= 100 && !slip; s++) {
    const tUs = s * 1e6;
    const north = s * SPEED_MPS;
    // The drag starts after 70 s and grows evenly: at 3 m/s the fixes are 42 m east at s = 84, the
    // first second beyond the default floor of 40 m.
    const east = draggedMps * Math.max(0, s - 70);
    witnesses.predict(
      { tUs, dtS: 1, speedMps: SPEED_MPS, speedKnown: true, yawRate: 0, standing: false, paused: false },
      0.003,
    );
    const fix = { tUs, distanceM: north, e: east, n: north, sigmaM: 4 };
    slip = witnesses.hear({ ...fix, lagS: 0, courseRad: 0 }, false);
    // Only the heading is wrong, not the position: 0.12 rad at 20 m/s leads about 2.4 m sideways
    // each second.
    const psi = s >= 60 ? turnedRad : 0;
    const sigmas = { posSigma: 2, psiSigma: 0.01, speedSigma: 0.1 };
    const params = { ksVar: 1e-6, bwVar: 1e-8 };
    witnesses.call(new DrEkf({ east, north, psi, speed: SPEED_MPS, ...sigmas, params }), fix, 0);
  }
  return slip;
}

describe('Witnesses', () => {
  it('see fixes leave the car', () => {
    expect(drive({ draggedMps: 3 })).not.toBeNull();
  });

  it('do not believe one whose heading was wrong from the start while an elder agrees with the fixes', () => {
    expect(drive({ turnedRad: 0.12 })).toBeNull();
  });
});
