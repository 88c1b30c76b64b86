/** How much room the driver may give the trip files, in gigabytes. */
export const STORAGE_STEPS_GB = [0.25, 0.5, 1, 2, 3, 5, 10];

/** The place of the step that a stored limit comes nearest to; of two, the lower one. */
export function storageStepOf(limitGb: number): number {
  const distances = STORAGE_STEPS_GB.map(step => Math.abs(step - limitGb));
  return distances.indexOf(Math.min(...distances));
}

export function storageText(gb: number): string {
  return gb < 1 ? `${Math.round(1000 * gb)} MB` : `${gb} GB`;
}
