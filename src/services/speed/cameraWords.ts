import type { Language } from '../../i18n/languages';
import { formatDistance } from '../../i18n/measures';
import type { Translate } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { CameraWarning, SpeedReading } from './speedAlerts';

/** The speed beside a camera's card, which shows its own limit: two signs would be one too many. */
export function speedBesideCard(speed: SpeedReading, camera: CameraWarning | null): SpeedReading {
  if (camera?.limitKph === undefined) return speed;
  return { speedKph: speed.speedKph, over: speed.over || camera.slowDown };
}

export interface CameraWords {
  title: string;
  line?: string;
  /** The driver has to slow down. */
  red: boolean;
}

export function cameraWords(
  { distanceM, slowDown, limitKph }: CameraWarning,
  t: Translate,
  language: Language,
): CameraWords {
  const red = slowDown && limitKph !== undefined;
  const way = fill(t('cameraIn'), { distance: formatDistance(shownCameraM(distanceM), language) });
  return red ? { title: t('cameraSlowDown'), line: way, red } : { title: way, red };
}

/** In steps, so that the number doesn't flicker. */
export function shownCameraM(distanceM: number): number {
  const stepM = distanceM < 200 ? 10 : 50;
  return Math.round(distanceM / stepM) * stepM;
}
