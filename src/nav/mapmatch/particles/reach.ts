import type { Particles } from './particles';

/** An accuracy promises two of three places. */
const SHARE = 0.68;

/** Rings round a place, each a seventh wider than the one within it, from 2 m to 9 km. */
const RADII_M = Float64Array.from({ length: 64 });
RADII_M[0] = 2;
for (let ring = 1; ring < RADII_M.length; ring++) RADII_M[ring] = RADII_M[ring - 1] * (8 / 7);

const OUTERMOST = RADII_M.length - 1;

/** Of each ring, and last of all beyond them. */
const weights = new Float64Array(RADII_M.length + 1);

/** A squared distance and its bits. All but the last twenty tell it to an eighth, which is finer than the rings. */
const square = new Float32Array(1);
const squareBits = new Uint32Array(square.buffer);
const FINE_BITS = 20;

/** The innermost ring for squared distances that begin with such bits; some of them lie in the next one. */
const FIRST_RINGS = Uint8Array.from({ length: 2048 }, (_, coarseBits) => {
  squareBits[0] = coarseBits << FINE_BITS;
  // A little less, since a number may have been rounded up to these bits.
  const leastM = 0.999 * Math.sqrt(square[0]);
  const ring = RADII_M.findIndex(radiusM => !(radiusM < leastM));
  return ring < 0 ? OUTERMOST : ring;
});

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
    const awayM = Math.sqrt(de * de + dn * dn);
    square[0] = de * de + dn * dn;
    const ring = FIRST_RINGS[squareBits[0] >>> FINE_BITS];
    // No branch: which of the two rings it is, the processor would guess wrong half of the time.
    weights[ring + Number(RADII_M[ring] < awayM)] += w[i];
  }
  let ring = 0;
  for (let sum = weights[0]; sum < SHARE && ring < OUTERMOST; sum += weights[ring]) ring++;
  return RADII_M[ring];
}
