import type { Language } from '../i18n/language';

const POINTS: Record<Language, readonly string[]> = {
  en: ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW'],
  uk: ['Пн', 'ПнСх', 'Сх', 'ПдСх', 'Пд', 'ПдЗх', 'Зх', 'ПнЗх'],
};

/** Radians to compass degrees, from 0 up to but not including 360. */
export function toDegrees(rad: number): number {
  return ((((rad * 180) / Math.PI) % 360) + 360) % 360;
}

/** The nearest of the eight compass points, for degrees from 0 to 360. */
export function cardinal(degrees: number, language: Language): string {
  return POINTS[language][Math.round(degrees / 45) % 8];
}

/** "350 m", "1.3 km", "120 km", with a no-break space. */
export function formatDistance(metres: number, language: Language): string {
  const ukrainian = language === 'uk';
  if (metres < 1000) return `${Math.round(metres)}\u00a0${ukrainian ? 'м' : 'm'}`;
  const km = (metres / 1000).toFixed(metres < 100_000 ? 1 : 0);
  return ukrainian ? `${km.replace('.', ',')}\u00a0км` : `${km}\u00a0km`;
}

/** How long a straight drive of this length takes at 60 km/h. */
export function formatEta(metres: number, language: Language): string {
  const minutes = Math.max(1, Math.round(metres / 1000));
  const [hour, minute] = language === 'uk' ? ['год', 'хв'] : ['h', 'min'];
  const rest = `${minutes % 60} ${minute}`;
  return minutes < 60 ? rest : `${Math.floor(minutes / 60)} ${hour} ${rest}`;
}

/** Bytes as decimal megabytes or gigabytes, the same in both languages. */
export function formatMb(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`;
  return `${(bytes / 1e6).toFixed(bytes < 1e8 ? 1 : 0)} MB`;
}
