import type { Particles } from './store';

/** An accuracy promises two of three places. */
const SHARE = 0.68;

/** Rings round a place, each a seventh wider than the one within it, from 2 m to 9 km. */
const RADII_M = Float64Array.from({ length: 64 });
RADII_M[0] = 2;
for (let ring = 1; ring < RADII_M.length; ring++) RADII_M[ring] = RADII_M[ring - 1] * (8 / 7);

const weights = new Float64Array(RADII_M.length);

/** How far round a place one must look to find the car there two times of three, going by the whole cloud. */
export function reachM(
  { e, n, w, size }: Pick<Particles, 'e' | 'n' | 'w' | 'size'>,
  east: number,
  north: number,
): number {
  weights.fill(0);
  for (let i = 0; i < size; i++) {
    const de = e[i] - east;
    const dn = n[i] - north;
    weights[ringOf(Math.sqrt(de * de + dn * dn))] += w[i];
  }
  let ring = 0;
  for (let sum = weights[0]; sum < SHARE && ring < RADII_M.length - 1; sum += weights[ring]) ring++;
  return RADII_M[ring];
}

function ringOf(awayM: number): number {
  let low = 0;
  let high = RADII_M.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (RADII_M[middle] < awayM) low = middle + 1;
    else high = middle;
  }
  return low;
}
