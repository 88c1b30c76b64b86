import type { TrustState } from '../nav/mapmatch/integrity/judge';
import { isSatelliteFix } from '../nav/mapmatch/integrity/satellite';
import type { GnssRecord } from '../vehicle/sensors/sensorRecords';

/** In place of an accuracy that is not known: worse than any real one. */
const UNKNOWN_ACCURACY_M = 9999;

/** Phones also report places from Wi-Fi and cells: without a speed, or coarse. */
export function isSatelliteRecord({ speedMps, hAccM }: Pick<GnssRecord, 'speedMps' | 'hAccM'>): boolean {
  return isSatelliteFix({ speedMps: knownSpeed(speedMps), hAccM });
}

/** A fix in the form of a shown position. */
export interface FixPosition {
  lat: number;
  lon: number;
  headingRad?: number;
  speedMps?: number;
  accuracyM: number;
  source: 'gnss';
  trust: TrustState;
  /** UTC milliseconds. */
  timestamp: number;
  lastTrustedFixAt?: number;
}

export function mapFixToPosition(
  fix: GnssRecord,
  trust: TrustState = 'TRUSTED',
  lastTrustedFixAt?: number,
): FixPosition {
  const { latDeg, lonDeg, hAccM, speedMps, courseRad, utcUs } = fix;
  return {
    lat: latDeg,
    lon: lonDeg,
    headingRad: Number.isFinite(courseRad) ? courseRad : undefined,
    speedMps: knownSpeed(speedMps),
    accuracyM: Number.isFinite(hAccM) ? hAccM : UNKNOWN_ACCURACY_M,
    source: 'gnss',
    trust,
    timestamp: utcUs / 1000,
    lastTrustedFixAt,
  };
}

/** Phones say NaN or a negative number where they know no speed. */
function knownSpeed(speedMps: number): number | undefined {
  return Number.isFinite(speedMps) && speedMps >= 0 ? speedMps : undefined;
}
