/** A receiver that has just begun may find its place at once, from as far as this. */
const WITHIN_S = 60;
const FROM_M = 150;

/** Whether fixes that moved aside by so much, so long after the first one, were most likely false before. */
export function isSettling(asideM: number, sinceFirstS: number): boolean {
  return asideM <= FROM_M && sinceFirstS <= WITHIN_S;
}
