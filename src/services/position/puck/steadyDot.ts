import { angleBetween } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import { clamp } from '../../../nav/geo/portableMath';
import { ahead, type Metres, metresFrom, movedBy } from './localMetres';
import type { DrawnDot } from './puckHypothesis';
import { puckTuning } from './puckTuning';

const LONGEST_GAP_S = 2;
const TURNED_RAD = Math.PI / 4;

/**
 * Keeps the dot from jerking: it goes on as the car does and gives way to the target little by little, slowly
 * backwards, faster forwards, and sideways as a slide. Far off it jumps.
 */
export function steadyDot(
  target: LatLon & { headingRad: number },
  last: DrawnDot | null,
  { speedMps = 0, tUs }: { speedMps?: number; tUs: number },
): LatLon {
  const { steady, steadyMaxM, slideMps } = puckTuning;
  const { lat, lon, headingRad } = target;
  if (!steady || !last) return { lat, lon };
  const dtS = (tUs - last.tUs) / 1e6;
  if (dtS === 0) return { lat: last.lat, lon: last.lon };
  if (!(dtS > 0 && dtS <= LONGEST_GAP_S)) return { lat, lon };
  const turned = angleBetween(headingRad, last.headingRad) > TURNED_RAD;
  if (turned && !(slideMps > 0)) return { lat, lon };

  const predicted = ahead(last.headingRad, Math.max(0, speedMps) * dtS);
  const wanted = metresFrom(last, target);
  const offset: Metres = [wanted[0] - predicted[0], wanted[1] - predicted[1]];
  if (Math.hypot(...offset) > steadyMaxM) return { lat, lon };
  const [e, n] = turned ? shortened(offset, slideMps * dtS) : givingWay(offset, headingRad, dtS);
  return movedBy(last, [predicted[0] + e, predicted[1] + n]);
}

/** How much of the offset is made up within that time, along the road and across it. */
function givingWay([e, n]: Metres, headingRad: number, dtS: number): Metres {
  const { steadyBackMps, steadyCatchMps, steadyHoldM, slideMps } = puckTuning;
  const slideM = slideMps * dtS;
  const [sin, cos] = ahead(headingRad, 1);
  const alongM = e * sin + n * cos;
  const acrossM = e * cos - n * sin;
  const eased = clamp(alongM, -steadyBackMps * dtS, steadyCatchMps * dtS);
  const held = clamp(eased, alongM - steadyHoldM, alongM + steadyHoldM);
  const along = eased + clamp(held - eased, -slideM, slideM);
  const across = clamp(acrossM, -slideM, slideM);
  return [along * sin + across * cos, along * cos - across * sin];
}

function shortened([e, n]: Metres, mostM: number): Metres {
  const share = Math.min(1, mostM / (Math.hypot(e, n) || 1));
  return [share * e, share * n];
}
