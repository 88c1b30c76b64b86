import type { Language } from '../../i18n/language';
import type { Translate } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import { orientPoint, parseCoordinates } from '../../nav/search/coordinates';
import { geoSearchText } from '../../nav/search/geoUri';
import { lastingId, type Place, pointText } from '../../nav/search/place';
import type { SearchResult } from '../../nav/search/results';
import type { SearchIndex } from '../../nav/search/searchIndex';
import { type Bounds, inBounds } from '../../providers/places';
import { addressName, resultDetail, resultTitle } from './searchText';

const DEFAULT_LIMIT = 25;

interface Region {
  /** Null when no search file is open. */
  index: SearchIndex | null;
  bounds: Bounds | null;
}

interface Words {
  language: Language;
  t: Translate;
}

export interface FindOptions extends Region, Words {
  /** Where the driver is. */
  near: LatLon | null;
  /** What can be found without an index. */
  cities: Place[];
  limit?: number;
}

export function resultPlace(result: SearchResult, language: Language, t: Translate): Place {
  const { key, lat, lon, entrances } = result;
  return {
    id: lastingId(`search:${key}`, result),
    title: resultTitle(result, language, t),
    detail: resultDetail(result, language, t),
    lat,
    lon,
    ...(entrances.length > 0 && { entrances }),
  };
}

/** The place at typed or pasted coordinates, named after what stands there; null for a text that holds none. */
export function pointPlace(text: string, options: Region & Words): Place | null {
  const parsed = parseCoordinates(text);
  if (!parsed) return null;
  const point = orientPoint(parsed, other => inBounds(options.bounds, other));
  const named = namePoint(point, options);
  const coordinates = `${point.lat.toFixed(5)}, ${point.lon.toFixed(5)}`;
  return {
    id: `point:${pointText(point)}`,
    title: named?.title ?? options.t('selectedLocation'),
    detail: named?.detail ? `${named.detail} · ${coordinates}` : coordinates,
    ...point,
  };
}

/** One place for coordinates, else what the index finds, in its order. Nothing found and nothing readable are alike. */
export function findPlaces(text: string, options: FindOptions): Place[] {
  const { index, near, cities, language, t, limit = DEFAULT_LIMIT } = options;
  const query = (geoSearchText(text) ?? text).trim();
  if (!query) return [];
  const point = pointPlace(query, options);
  if (point) return [point];
  if (!index) {
    const wanted = query.toLocaleLowerCase();
    return cities.filter(({ title }) => title.toLocaleLowerCase().includes(wanted)).slice(0, limit);
  }
  try {
    return index.search(query, { near, limit }).map(result => resultPlace(result, language, t));
  } catch (error) {
    console.warn(`search: ${(error as Error).message}`);
    return [];
  }
}

function namePoint(
  point: LatLon,
  { index, language, t }: Region & Words,
): { title: string; detail: string | null } | null {
  try {
    const settlement = index?.settlementAt(point) ?? null;
    const address = index?.nearestAddress(point);
    if (address) return addressName(address, settlement, { language, t });
    return { title: t('selectedLocation'), detail: settlement && resultTitle(settlement, language, t) };
  } catch (error) {
    console.warn(`point name: ${(error as Error).message}`);
    return null;
  }
}
