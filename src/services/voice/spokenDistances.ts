/** The distances that are spoken, in metres: each has its recorded phrases. */
export const SPOKEN_DISTANCES_M: readonly number[] = [
  50, 100, 200, 300, 400, 500, 600, 800, 1000, 1500, 2000,
];

const [SHORTEST_M] = SPOKEN_DISTANCES_M;
const LONGEST_M = SPOKEN_DISTANCES_M[SPOKEN_DISTANCES_M.length - 1];

/** The nearest one; halfway between two the shorter. */
export function spokenDistanceM(metres: number): number {
  const isNearer = (a: number, b: number) => Math.abs(a - metres) < Math.abs(b - metres);
  return SPOKEN_DISTANCES_M.reduce((best, next) => (isNearer(next, best) ? next : best), SHORTEST_M);
}

/** The first that is not shorter, or the longest. */
export function spokenDistanceAtLeastM(metres: number): number {
  return SPOKEN_DISTANCES_M.find(distanceM => distanceM >= metres) ?? LONGEST_M;
}
