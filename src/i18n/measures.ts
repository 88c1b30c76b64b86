import { degrees } from '../platform/degrees';
import type { CarUnit } from '../platform/modules/carScreenTypes';
import { LANGUAGES, type Language } from './languages';
import type { Translate } from './provider';

/** Radians to compass degrees, from 0 up to but not including 360. */
export function toDegrees(rad: number): number {
  return ((degrees(rad) % 360) + 360) % 360;
}

/** The nearest of the eight compass points, for degrees from 0 to 360. */
export function cardinal(degrees: number, language: Language): string {
  return LANGUAGES[language].compassPoints[Math.round(degrees / 45) % 8];
}

/** "350 m", "1.3 km", "120 km", with a no-break space. */
export function formatDistance(metres: number, language: Language): string {
  if (metres < 1000) return inMetres(Math.round(metres), language);
  const km = (metres / 1000).toFixed(metres < 100_000 ? 1 : 0);
  return `${inWords(km, language)}\u00a0${LANGUAGES[language].units.km}`;
}

/** Whole metres with a no-break space. */
export function inMetres(metres: number, language: Language): string {
  return `${metres}\u00a0${LANGUAGES[language].units.m}`;
}

/** A distance as cars take it: rounded, with the unit apart. */
export interface ShownDistance {
  shown: number;
  unit: CarUnit;
}

/** Coarser the farther, so that it can be read at a glance. */
export function carDistance(metres: number): ShownDistance {
  const m = Math.max(0, metres);
  if (m < 1000) return { shown: roundTo(m < 300 ? 10 : 50, m), unit: 'm' };
  // Rounded before it becomes text: `toFixed` rounds many halves down.
  if (m < 100_000) return { shown: roundTo(100, m) / 1000, unit: 'km1' };
  return { shown: roundTo(1000, m) / 1000, unit: 'km' };
}

/** "0 m", "250 m", "1.3 km": the way to a maneuver, as the phone says it and the car may. */
export function formatManeuverDistance(distanceM: number, language: Language): string {
  const { shown, unit } = carDistance(distanceM);
  const { units } = LANGUAGES[language];
  if (unit === 'm') return `${shown} ${units.m}`;
  return `${inWords(shown.toFixed(unit === 'km1' ? 1 : 0), language)} ${units.km}`;
}

/** How long a straight drive of this length takes at 60 km/h. */
export function formatEta(metres: number, language: Language): string {
  const { texts } = LANGUAGES[language];
  return formatDurationS(60 * Math.round(metres / 1000), key => texts[key]);
}

/** "1 h 30 min", "1 min" at least. */
export function formatDurationS(seconds: number, t: Translate): string {
  const minutes = Math.max(1, Math.round(seconds / 60));
  const rest = `${minutes % 60} ${t('minutesShort')}`;
  return minutes < 60 ? rest : `${Math.floor(minutes / 60)} ${t('hoursShort')} ${rest}`;
}

/** The clock time of the arrival, "9:05". */
export function formatArrival(durationS: number, nowMs: number): string {
  const arrival = new Date(nowMs + durationS * 1000);
  return `${arrival.getHours()}:${String(arrival.getMinutes()).padStart(2, '0')}`;
}

/** Bytes as decimal megabytes or gigabytes, the same in every language. */
export function formatMb(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`;
  return `${(bytes / 1e6).toFixed(bytes < 1e8 ? 1 : 0)} MB`;
}

function inWords(figure: string, language: Language): string {
  return figure.replace('.', LANGUAGES[language].decimalMark);
}

function roundTo(step: number, value: number): number {
  return step * Math.round(value / step);
}
