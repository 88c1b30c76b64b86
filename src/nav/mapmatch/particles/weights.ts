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

const BYTES = Float64Array.BYTES_PER_ELEMENT;

/** For each value of a byte, the place of the next particle that has it. */
const places = new Int32Array(256);

/**
 * Particle indices by descending weight, equal ones by index. They are sorted by one byte of their weights after the other,
 * which is faster than comparing these. It works since no logarithm of a share is above 0: of such numbers, the lesser one has
 * the greater bits.
 */
export function heaviestFirst(logw: Float64Array, count: number): Int32Array {
  const bytes = new Uint8Array(logw.buffer, logw.byteOffset, BYTES * count);
  let order = new Int32Array(count);
  let next = new Int32Array(count);
  for (let i = 0; i < count; i++) order[i] = i;
  for (let byte = 0; byte < BYTES; byte++) {
    places.fill(0);
    for (let i = 0; i < count; i++) places[bytes[BYTES * i + byte]]++;
    let before = 0;
    for (let value = 0; value < places.length; value++) {
      const alike = places[value];
      places[value] = before;
      before += alike;
    }
    for (let k = 0; k < count; k++) next[places[bytes[BYTES * order[k] + byte]]++] = order[k];
    [order, next] = [next, order];
  }
  return order;
}
