/** `x ** 2` may differ in its last bit between engines; a product does not. */
export function square(x: number): number {
  return x * x;
}

export function clamp(x: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, x));
}
