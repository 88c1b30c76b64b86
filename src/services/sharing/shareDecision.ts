import { compassAngle } from '../../nav/geo/angle';
import type { SharedFix } from '../../platform/modules/positionShare';
import type { ShownPosition } from '../position/shownPosition';

/**
 * Why other apps get no position: there is none, the driver placed the dot by hand, the phone alone carries it on, or it
 * may be anywhere.
 */
export type ShareHold = 'none' | 'manual' | 'phone-only' | 'uncertain';

export const SHARE_HOLD_ACCURACY_M = 200;
/** Once paused, sharing waits for a clearly better position. */
export const SHARE_RESUME_ACCURACY_M = 150;

/** What other apps get of a shown position, `hold` being the reason why they got nothing so far. */
export function shareDecision(
  position: ShownPosition | null,
  hold: ShareHold | null,
): { fix: SharedFix; hold?: undefined } | { hold: ShareHold; fix?: undefined } {
  if (!position || !Number.isFinite(position.lat) || !Number.isFinite(position.lon)) return { hold: 'none' };
  const { lat, lon, accuracyM, speedMps, headingRad, headingSigmaRad } = position;
  if (position.source === 'manual') return { hold: 'manual' };
  if (position.phoneOnly) return { hold: 'phone-only' };
  if (position.testDrive) return { hold: 'none' };
  const limitM = hold === 'uncertain' ? SHARE_RESUME_ACCURACY_M : SHARE_HOLD_ACCURACY_M;
  if (!(accuracyM > 0 && accuracyM <= limitM)) return { hold: 'uncertain' };

  const fix: SharedFix = { lat, lon, accuracyM };
  const isReversing = speedMps !== undefined && speedMps < 0;
  if (isKnown(speedMps)) fix.speedMps = Math.abs(speedMps);
  if (isKnown(headingRad)) {
    fix.courseRad = compassAngle(headingRad + (isReversing ? Math.PI : 0));
    if (isKnown(headingSigmaRad)) fix.courseAccRad = headingSigmaRad;
  }
  return { fix };
}

function isKnown(value: number | undefined): value is number {
  return Number.isFinite(value);
}
