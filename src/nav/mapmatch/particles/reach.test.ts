/*
 * Checks the ring-based reach against a full sort by distance, for clouds from 1 m to 500 m wide.
 */
import { expect, test } from 'vitest';
import { Particles } from './particles';
import { reachM } from './reach';
import { Rng } from './rng';
import { normalize } from './weights';

test('two thirds of the cloud lie within its reach, as a plain search finds it', () => {
  const random = new Rng(1);
  for (const spreadM of [1, 8, 60, 500]) {
    const cloud = new Particles(400);
    for (let i = 0; i < cloud.size; i++) {
      cloud.e[i] = spreadM * random.gauss();
      cloud.n[i] = spreadM * random.gauss();
      cloud.logw[i] = random.gauss();
    }
    normalize(cloud);
    const nearest = Array.from(cloud.w, (w, i) => ({
      w,
      awayM: Math.hypot(cloud.e[i] - 20, cloud.n[i]),
    })).sort((a, b) => a.awayM - b.awayM);
    let sum = 0;
    let k = -1;
    while (sum < 0.68) sum += nearest[++k].w;
    const { awayM } = nearest[k];
    const reach = reachM(cloud, 20, 0);
    // The answer is the radius of a ring, so it is rounded up. Rings grow by 8/7, about 1.143,
    // which 1.2 just allows; the 20 m offset keeps distances clear of the 2 m innermost ring.
    expect(reach).toBeGreaterThanOrEqual(awayM);
    expect(reach).toBeLessThan(1.2 * awayM);
  }
});
