export interface LevelRange {
  min: number;
  max: number;
  step: number;
}

/** How many places the thumb can rest at between the two ends. */
export function stopsBetween({ min, max, step }: LevelRange): number {
  return Math.max(0, Math.round((max - min) / step) - 1);
}

export function nearestStep(level: number, { min, step }: LevelRange): number {
  return min + Math.round((level - min) / step) * step;
}
