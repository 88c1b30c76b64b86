import type { NavFix } from '../inputs';

/** A satellite fix is better than this; phones also report coarse positions with a speed. */
export const SATELLITE_MAX_HACC_M = 50;

export function isSatelliteFix(fix: Pick<NavFix, 'hAccM' | 'speedMps'>): boolean {
  return fix.speedMps !== undefined && fix.hAccM < SATELLITE_MAX_HACC_M;
}
