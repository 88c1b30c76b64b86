/**
 * The elementary functions, the same to the last bit on every engine.
 *
 * `Math.sin` and its kin may differ in the last bit between engines, and do between two versions of V8. One bit
 * is enough to send a resampled particle down another street, and then a drive recorded on a phone no longer
 * replays on a desk. Only +, −, ×, ÷ and the square root are exact everywhere, so these functions are built on
 * them alone. Everything that a replayed position depends on uses them in place of `Math`'s.
 *
 * The polynomials and constants are those of FreeBSD's msun:
 * Copyright (C) 1993 by Sun Microsystems, Inc. All rights reserved. Developed at SunPro, a Sun Microsystems,
 * Inc. business. Permission to use, copy, modify, and distribute this software is freely granted, provided that
 * this notice is preserved.
 */

// π/2 in three parts of 33 bits, so that a whole number of quarter turns times the first two is exact.
const HALF_PI_1 = 1.5707963267341256;
const HALF_PI_2 = 6.077100506303966e-11;
const HALF_PI_3 = 2.0222662487959506e-21;

/** Good to the last few bits below a million radians. */
export function sin(x: number): number {
  return quarterWave(x, 0);
}

/** Good to the last few bits below a million radians. */
export function cos(x: number): number {
  return quarterWave(x, 1);
}

/** `cos` to the last bit, faster where each argument lies in another quarter: there, guessing which one it is costs most. */
export function cosOfAnyQuarter(x: number): number {
  const turns = Math.floor(x * QUARTERS_PER_RAD + 0.5);
  const near = x - turns * HALF_PI_1;
  const far = turns * HALF_PI_2;
  const r = near - far;
  const tail = near - r - far - turns * HALF_PI_3;
  const even = cosNearZero(r, tail);
  const odd = sinNearZero(r, tail);
  return COS_SIGNS[turns & 3] * (turns & 1 ? odd : even);
}

/** Angle of the direction (x, y), in (−π, π]; like `Math.atan2`, −π for a y of −0 below 0. */
export function atan2(y: number, x: number): number {
  if (x === 0 && y === 0) return Math.atan2(y, x); // only the signs of the zeros matter, which is exact
  const steep = Math.abs(y) > Math.abs(x);
  const acute = atanUpToOne(steep ? Math.abs(x / y) : Math.abs(y / x));
  const fromXAxis = steep ? HALF_PI - (acute - HALF_PI_TAIL) : acute;
  const angle = x < 0 ? Math.PI - (fromXAxis - PI_TAIL) : fromXAxis;
  return y < 0 || Object.is(y, -0) ? -angle : angle;
}

export function asin(x: number): number {
  return atan2(x, Math.sqrt((1 - x) * (1 + x)));
}

export function acos(x: number): number {
  return atan2(Math.sqrt((1 - x) * (1 + x)), x);
}

/** `x ** 2` may differ in its last bit between engines; a product does not. */
export function square(x: number): number {
  return x * x;
}

export function clamp(x: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, x));
}

/** Length of (x, y); without the guard of `Math.hypot` against numbers beyond 10^150. */
export function hypot(x: number, y: number): number {
  return Math.sqrt(x * x + y * y);
}

const LN2_HIGH = 0.6931471803691238;
const LN2_LOW = 1.9082149292705877e-10;

export function exp(x: number): number {
  if (!(x < 709.78)) return x >= 709.78 ? Number.POSITIVE_INFINITY : Number.NaN;
  if (x < -745.2) return 0;
  const halvings = Math.floor(x * Math.LOG2E + 0.5);
  const high = x - halvings * LN2_HIGH;
  const low = halvings * LN2_LOW;
  const r = high - low;
  const t = r * r;
  const c =
    r -
    t *
      (0.16666666666666602 +
        t *
          (-0.0027777777777015593 +
            t * (0.00006613756321437934 + t * (-0.0000016533902205465252 + t * 4.1381367970572385e-8))));
  const fraction = 1 + ((r * c) / (2 - c) - low + high);
  // In two steps, since 2^1024 and 2^-1075 are no numbers though their products here may be.
  const half = halvings >> 1;
  return fraction * powerOfTwo(half) * powerOfTwo(halvings - half);
}

export function log(x: number): number {
  if (!(x > 0) || x === Number.POSITIVE_INFINITY)
    return x === 0 ? Number.NEGATIVE_INFINITY : x > 0 ? x : Number.NaN;
  if (x < 2.2250738585072014e-308) return log(x * 18014398509481984) - 54 * Math.LN2;
  bits.setFloat64(0, x, true);
  const high = bits.getUint32(4, true);
  let exponent = (high >>> 20) - 1023;
  bits.setUint32(4, (high & 0xfffff) | 0x3ff00000, true);
  let mantissa = bits.getFloat64(0, true);
  if (mantissa > Math.SQRT2) {
    mantissa /= 2;
    exponent += 1;
  }
  return logOfParts(mantissa, exponent);
}

/** `log(k / 2^32)` to the last bit, for whole numbers k from 1 to 2^32. */
export function logOfFraction(k: number): number {
  const word = k | 0;
  if (word === 0) return 0;
  const zeros = Math.clz32(word);
  // 1 where the mantissa is beyond √2, found without a branch: half of all random numbers would take it by surprise.
  const large = (HALF_SQRT2_WORD - ((word << zeros) >>> 1)) >>> 31;
  return logOfParts(k * FRACTION_SCALES[2 * zeros + large], large - 1 - zeros);
}

/** Logarithm of mantissa × 2^exponent, for a mantissa from √½ to √2. */
function logOfParts(mantissa: number, exponent: number): number {
  const f = mantissa - 1;
  const s = f / (2 + f);
  const z = s * s;
  const w = z * z;
  const odd = w * (0.3999999999940942 + w * (0.22222198432149784 + w * 0.15313837699209373));
  const even =
    z * (0.6666666666666735 + w * (0.2857142874366239 + w * (0.1818357216161805 + w * 0.14798198605116586)));
  const halfSquare = 0.5 * f * f;
  return exponent * LN2_HIGH - (halfSquare - (s * (halfSquare + odd + even) + exponent * LN2_LOW) - f);
}

const QUARTERS_PER_RAD = 0.6366197723675814;
const HALF_PI = 1.5707963267948966;
const HALF_PI_TAIL = 6.123233995736766e-17;
const PI_TAIL = 1.2246467991473532e-16;

/** Signs of the cosine in each quarter. */
const COS_SIGNS = Float64Array.of(1, -1, -1, 1);

/** √2 × 2^30, rounded down: the largest mantissa that is not halved, without its last bit. */
const HALF_SQRT2_WORD = 1518500249;

/** For each number of leading zeros in 32 bits: what brings such a number to a mantissa below √2, and to half of one. */
const FRACTION_SCALES = Float64Array.from({ length: 64 }, (_, i) => 2 ** ((i >> 1) - 31 - (i & 1)));

const bits = new DataView(new ArrayBuffer(8));

/** Sine of x plus a number of quarter turns. */
function quarterWave(x: number, quarters: number): number {
  const turns = Math.floor(x * QUARTERS_PER_RAD + 0.5);
  const near = x - turns * HALF_PI_1;
  const far = turns * HALF_PI_2;
  const r = near - far;
  const tail = near - r - far - turns * HALF_PI_3;
  const quadrant = (turns + quarters) & 3;
  const wave = quadrant & 1 ? cosNearZero(r, tail) : sinNearZero(r, tail);
  return quadrant & 2 ? -wave : wave;
}

/** Sine of r + tail, for |r| up to π/4. */
function sinNearZero(r: number, tail: number): number {
  const z = r * r;
  const v = z * r;
  const p =
    0.00833333333332249 +
    z *
      (-0.0001984126982985795 +
        z * (0.0000027557313707070068 + z * (-2.5050760253406863e-8 + z * 1.58969099521155e-10)));
  return r - (z * (0.5 * tail - v * p) - tail - v * -0.16666666666666632);
}

/** Cosine of r + tail, for |r| up to π/4. */
function cosNearZero(r: number, tail: number): number {
  const z = r * r;
  const p =
    z *
    (0.0416666666666666 +
      z *
        (-0.001388888888887411 +
          z *
            (0.00002480158728947673 +
              z * (-2.7557314351390663e-7 + z * (2.087572321298175e-9 + z * -1.1359647557788195e-11)))));
  const w = 1 - 0.5 * z;
  return w + (1 - w - 0.5 * z + (z * p - r * tail));
}

/** Arc tangent for 0 ≤ x ≤ 1, measured from the nearest of 0, atan(1/2) and π/4. */
function atanUpToOne(x: number): number {
  if (x < 7 / 16) return x - x * atanSeries(x);
  if (x < 11 / 16) {
    const r = (2 * x - 1) / (2 + x);
    return 0.4636476090008061 - (r * atanSeries(r) - 2.2698777452961687e-17 - r);
  }
  const r = (x - 1) / (x + 1);
  return 0.7853981633974483 - (r * atanSeries(r) - 3.061616997868383e-17 - r);
}

/** 1 − atan(x)/x. */
function atanSeries(x: number): number {
  const z = x * x;
  const w = z * z;
  const odd =
    z *
    (0.3333333333333293 +
      w *
        (0.14285714272503466 +
          w *
            (0.09090887133436507 +
              w * (0.06661073137387531 + w * (0.049768779946159324 + w * 0.016285820115365782)))));
  const even =
    w *
    (-0.19999999999876483 +
      w *
        (-0.11111110405462356 +
          w * (-0.0769187620504483 + w * (-0.058335701337905735 + w * -0.036531572744216916))));
  return odd + even;
}

function powerOfTwo(exponent: number): number {
  bits.setUint32(4, (exponent + 1023) << 20, true);
  bits.setUint32(0, 0, true);
  return bits.getFloat64(0, true);
}
