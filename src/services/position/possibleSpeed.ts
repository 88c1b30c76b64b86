import type { ShownPosition } from './shownPosition';

/** A place from Wi-Fi or cells: such a fix never had a speed. */
export function isApproximate({
  source,
  speedMps,
  satelliteFix,
}: Pick<ShownPosition, 'source' | 'speedMps' | 'satelliteFix'>): boolean {
  return source === 'gnss' && speedMps === undefined && satelliteFix === undefined;
}

/** How fast the car may be driving: as fast as any when its speed was known and is lost. */
export function possibleMps(position: Parameters<typeof isApproximate>[0] | null): number {
  if (!position) return 0;
  const { speedMps, source } = position;
  if (speedMps !== undefined) return Math.abs(speedMps);
  return source === 'manual' || isApproximate(position) ? 0 : Number.POSITIVE_INFINITY;
}
