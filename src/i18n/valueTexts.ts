/** Plain figures of settings and records, which read alike in both languages. */

/** Stands where a value is missing. */
export const dash = '—';

type Figure = number | null | undefined;

export function fmt(value: Figure, digits = 1, unit = ''): string {
  if (!isFigure(value)) return dash;
  const figure = value.toFixed(digits);
  return unit ? `${figure} ${unit}` : figure;
}

/** In units of 1024, as file managers count. What a download takes is told by `formatMb`. */
export function fmtBytes(bytes: Figure): string {
  if (!isFigure(bytes)) return dash;
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return fmt(bytes / 1024, 1, 'KB');
  if (bytes < 1024 ** 3) return fmt(bytes / 1024 ** 2, 1, 'MB');
  return fmt(bytes / 1024 ** 3, 2, 'GB');
}

/** "4:05", or "1:04:05" from an hour on. */
export function fmtDuration(seconds: Figure): string {
  if (!isFigure(seconds)) return dash;
  const total = Math.max(0, Math.round(seconds));
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const rest = twoDigits(total % 60);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`;
}

/** Writes UTC milliseconds in the phone's time zone: "2025-03-03 09:05". */
export function fmtDate(utcMs: Figure): string {
  if (!utcMs || !isFigure(utcMs)) return dash;
  const at = new Date(utcMs);
  const day = [at.getFullYear(), twoDigits(at.getMonth() + 1), twoDigits(at.getDate())].join('-');
  return `${day} ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

function isFigure(value: Figure): value is number {
  return Number.isFinite(value);
}

const twoDigits = (count: number) => String(count).padStart(2, '0');
