import { exp, log } from '../../geo/portableMath';
import type { Particles } from './particles';

/** Makes the weights sum to 1; when none is left, all count alike. */
export function normalize(p: Particles): void {
  const { logw, w, size } = p;
  p.order = null;
  let most = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < size; i++) most = Math.max(most, logw[i]);
  if (!Number.isFinite(most)) {
    evenOut(p);
    return;
  }
  let sum = 0;
  for (let i = 0; i < size; i++) {
    w[i] = exp(logw[i] - most);
    sum += w[i];
  }
  const shift = most + log(sum);
  for (let i = 0; i < size; i++) {
    logw[i] -= shift;
    w[i] /= sum;
  }
}

/** All particles count alike. */
export function evenOut(p: Particles): void {
  p.order = p.slots;
  p.logw.fill(-log(p.size));
  p.w.fill(1 / p.size);
}

/** Weight of the particles that are on no road. */
export function offRoadWeight({ w, offRoad, size }: Particles): number {
  let sum = 0;
  for (let i = 0; i < size; i++) if (offRoad[i] === 1) sum += w[i];
  return sum;
}

export function byWeight(p: Particles): Int32Array {
  p.order ??= heaviestFirst(p.logw, p.size);
  return p.order;
}

let keys = new Float64Array(0);
let taken = new Int32Array(0);

/**
 * Particle indices by descending weight, equal ones by index. Sorting bare numbers and then looking up each
 * particle's place is several times faster than sorting indices with a comparator.
 */
export function heaviestFirst(logw: Float64Array, count: number): Int32Array {
  const order = new Int32Array(count);
  if (keys.length < count) {
    keys = new Float64Array(count);
    taken = new Int32Array(count);
  }
  for (let i = 0; i < count; i++) {
    if (Number.isNaN(logw[i])) {
      for (let k = 0; k < count; k++) order[k] = k;
      return order.sort((a, b) => logw[b] - logw[a]);
    }
    keys[i] = -logw[i];
  }
  const sorted = keys.subarray(0, count).sort();
  taken.fill(0, 0, count);
  for (let i = 0; i < count; i++) {
    const key = -logw[i];
    let low = 0;
    let high = count;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (sorted[middle] < key) low = middle + 1;
      else high = middle;
    }
    order[low + taken[low]++] = i;
  }
  return order;
}
