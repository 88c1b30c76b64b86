import type { Box } from '../osm/extract';

/**
 * The part of a straight line that lies in a box, as two shares of the way from its start to its end, or
 * null when none does.
 */
export function clipLine(
  from: Point,
  to: Point,
  [west, south, east, north]: Box,
): [enter: number, leave: number] | null {
  let [enter, leave] = [0, 1];
  for (const [start, end, low, high] of [
    [from[0], to[0], west, east],
    [from[1], to[1], south, north],
  ]) {
    if (start === end) {
      if (start < low || start > high) return null;
      continue;
    }
    const [atLow, atHigh] = [(low - start) / (end - start), (high - start) / (end - start)];
    enter = Math.max(enter, Math.min(atLow, atHigh));
    leave = Math.min(leave, Math.max(atLow, atHigh));
  }
  return enter < leave ? [enter, leave] : null;
}

type Point = readonly [number, number];
