import type { LatLon } from '../../nav/geo/frame';
import type { Place } from '../../nav/search/place';

/** The place that a screen was opened for. Any page can link to it, so nothing of it is taken on trust. */
export function placeOfLink(text: string | undefined): Place | null {
  const { id, title, detail, lat, lon, entrances } = recordIn(text);
  if (typeof id !== 'string' || typeof title !== 'string' || !isPoint({ lat, lon })) return null;
  const doors = Array.isArray(entrances) ? entrances.filter(isEntrance) : [];
  return {
    id,
    title,
    detail: typeof detail === 'string' ? detail : null,
    lat: lat as number,
    lon: lon as number,
    ...(doors.length > 0 && { entrances: doors }),
  };
}

function recordIn(text = ''): Record<string, unknown> {
  try {
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}

function isPoint({ lat, lon }: { lat: unknown; lon: unknown }): boolean {
  return isWithin(lat, 90) && isWithin(lon, 180);
}

function isWithin(degrees: unknown, limit: number): degrees is number {
  return typeof degrees === 'number' && Math.abs(degrees) <= limit;
}

function isEntrance(value: unknown): value is LatLon & { ref: string } {
  const { ref, lat, lon } = Object(value);
  return typeof ref === 'string' && isPoint({ lat, lon });
}
