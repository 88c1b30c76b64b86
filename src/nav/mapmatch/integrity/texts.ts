/** Distances and times as the trip log tells them. */
export function distance(metres: number): string {
  return metres >= 1000 ? `${(metres / 1000).toFixed(1)} km` : `${Math.round(metres)} m`;
}

export function seconds(us: number): string {
  return `${Math.round(us / 1_000_000)} s`;
}
