/*
 * Plays drives to the takeover policy at one update a second and compares the moments at which its
 * state changes. Each stretch holds its inputs steady, while the clock, the last fix and the
 * policy run on from one stretch to the next.
 */
import { expect, test } from 'vitest';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import { GpsTakeoverPolicy } from './gpsTakeover';

interface Stretch {
  /** Seconds. */
  for: number;
  trust: TrustState;
  /** A fresh fix each second, so far from the shown position; none without it. */
  offM?: number;
  sharing?: boolean;
}

/** The policy's changes over a drive with one position a second, as "second: state". */
function follow(stretches: Stretch[]): string[] {
  const policy = new GpsTakeoverPolicy();
  const changes: string[] = [];
  let before = policy.state;
  let atS = 0;
  let fix = null;
  for (const { for: seconds, trust, offM, sharing = true } of stretches) {
    for (const endS = atS + seconds; atS < endS; atS++) {
      // Without "offM" the old fix is handed over again with its old time, which the policy takes
      // for silence.
      if (offM !== undefined) fix = { at: atS, offM, radiusM: 100 };
      const taken = policy.update(1000 * atS, { trust, sharing, fix });
      // While probing the answer is false too, as the GPS is then given back.
      expect(taken).toBe(policy.state === 'taken');
      if (policy.state !== before) changes.push(`${atS}: ${policy.state}`);
      before = policy.state;
    }
  }
  return changes;
}

// In the second case the last fix comes at 9 s, so 20 s of silence end at 29. The early probe
// follows 30 s later, at 59, and lasts 10 s; the next waits the full 120 s, from 69 to 189. In the
// spoofed case 800 m exceeds both 500 m and three radii of 100 m. The fix present as a probe
// begins is ignored, so the verdict falls a second later, and the waits grow from 120 to 240 and
// 480 s, then stay there.
test.each<[string, Stretch[], string[]]>([
  [
    'a cold receiver gets a minute for its first fix',
    [{ for: 95, trust: 'NO_FIX' }],
    // The first silence is probed early.
    ['60: taken', '90: probing'],
  ],
  [
    'a silence after good fixes, then a second one',
    [
      { for: 10, trust: 'TRUSTED', offM: 3 },
      { for: 62, trust: 'NO_FIX' },
      { for: 130, trust: 'NO_FIX' },
    ],
    ['29: taken', '59: probing', '69: taken', '189: probing', '199: taken'],
  ],
  [
    'each spoofed probe doubles the wait, up to eight minutes',
    [{ for: 1350, trust: 'UNTRUSTED', offM: 800 }],
    [
      '0: taken',
      '120: probing',
      '121: taken',
      '361: probing',
      '362: taken',
      '842: probing',
      '843: taken',
      '1323: probing',
      '1324: taken',
    ],
  ],
  [
    'a probe waits for satellites that are about to be trusted',
    [
      { for: 121, trust: 'UNTRUSTED', offM: 100 },
      { for: 59, trust: 'REACQUIRING', offM: 900 },
      { for: 5, trust: 'TRUSTED', offM: 3 },
    ],
    ['0: taken', '120: probing', '180: real'],
  ],
  [
    'fresh fixes that nobody judges give the GPS back',
    [
      { for: 10, trust: 'TRUSTED', offM: 3 },
      { for: 50, trust: 'NO_FIX' },
      { for: 15, trust: 'NO_FIX', offM: 100 },
    ],
    ['29: taken', '59: probing', '69: real'],
  ],
  [
    'without a position to share the other apps get their GPS back at the next probe',
    [
      { for: 60, trust: 'UNTRUSTED', offM: 100 },
      { for: 200, trust: 'UNTRUSTED', offM: 800, sharing: false },
      { for: 5, trust: 'UNTRUSTED', offM: 800 },
    ],
    ['0: taken', '120: probing', '121: real', '260: taken'],
  ],
])('%s', (_, stretches, changes) => {
  expect(follow(stretches)).toEqual(changes);
});
