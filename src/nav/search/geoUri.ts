import type { LatLon } from '../geo/frame';
import { pointText } from './place';

/** What a link from another app leads to; at least one of the two is there. */
export interface GeoUriResult {
  point: LatLon | null;
  query: string | null;
}

const NUMBER = String.raw`[+-]?\d+(?:\.\d+)?`;
const GEO_PATH = new RegExp(`^(${NUMBER}),(${NUMBER})(?:,${NUMBER})?(?:;.*)?$`, 's');
/** A point and perhaps what stands there: 50.4501,30.5234(Office). */
const LABELLED_POINT = new RegExp(String.raw`^(${NUMBER})\s*,\s*(${NUMBER})\s*(?:\((.*)\))?$`, 's');
const MAP_SITE = /^(?:https?:\/\/maps\.apple\.com|maps:(?:\/\/)?)(?:\/[a-z-]+)?\/?(?:\?([^#]*))?(?:#.*)?$/i;

type Parameters = ReadonlyMap<string, string>;

/** Reads "geo:" and navigation links, and those of a map site. Null: no such link, or one that leads nowhere. */
export function parseGeoUri(text: string): GeoUriResult | null {
  const link = text.trim();
  const navigation = /^(geo|google\.navigation):(.*)$/is.exec(link);
  const site = MAP_SITE.exec(link);
  let result: GeoUriResult;
  if (navigation) result = readNavigation(navigation[1].toLowerCase() === 'geo', navigation[2]);
  else if (site) result = readMapSite(parametersOf(site[1] ?? ''));
  else return null;
  return result.point || result.query ? result : null;
}

/** The one text to search for when a link was opened or pasted; null for any other text. */
export function geoSearchText(text: string): string | null {
  const link = parseGeoUri(text);
  if (!link) return null;
  return link.point ? pointText(link.point, ', ') : addressQueries(link.query!)[0] || null;
}

/** Where the app opens when another app hands it a link; its own paths stay as they are. */
export function redirectSystemPath({ path }: { path: string }): string {
  if (!/^(?:geo|google\.navigation):/i.test(path)) return path;
  try {
    const text = geoSearchText(path);
    return text === null ? '/route' : `/route?q=${encodeURIComponent(text)}`;
  } catch {
    // Half a character, as cut-off links have it, cannot be encoded.
    return path;
  }
}

/** A postal address as texts to search for, one after another until something is found. */
export function addressQueries(text: string): string[] {
  const parts = commaParts(text).filter((part, i) => i === 0 || !isBeyondStreet(part));
  const [first, second, third] = parts;
  const full = parts.join(', ');
  // "Cafe Lviv, Khreshchatyk, 22": the place may be missing on the map, the address hardly.
  if (isHouse(third) && !isHouse(second)) return [full, parts.slice(1).join(', '), first];
  return isHouse(second) ? [full, parts.toSpliced(1, 1).join(', ')] : [full];
}

function readNavigation(isGeo: boolean, rest: string): GeoUriResult {
  const queryAt = rest.indexOf('?');
  const [path, query] =
    queryAt < 0 ? [rest, isGeo ? '' : rest] : [rest.slice(0, queryAt), rest.slice(queryAt + 1)];
  const parameters = parametersOf(query);
  const place = isGeo ? GEO_PATH.exec(decoded(path).trim()) : null;
  const wanted = parameters.get('q') ?? parameters.get('daddr') ?? '';
  const labelled = LABELLED_POINT.exec(wanted);
  return {
    point:
      (place && validPoint(place)) ?? (labelled && validPoint(labelled)) ?? pointIn(parameters.get('ll')),
    query: collapsed(labelled ? labelled[3] : wanted),
  };
}

function readMapSite(parameters: Parameters): GeoUriResult {
  const destination = parameters.get('destination') ?? parameters.get('daddr');
  const q = parameters.get('q');
  const points = [parameters.get('coordinate'), parameters.get('ll'), destination, q];
  const point = points.reduce<LatLon | null>((found, text) => found ?? pointIn(text?.trim()), null);
  const query =
    collapsed(parameters.get('name')) ??
    (pointIn(q?.trim()) ? null : collapsed(q)) ??
    collapsed(parameters.get('query'));
  const address = collapsed(parameters.get('address')) ?? (point ? null : collapsed(destination));
  return { point, query: point ? (query ?? address) : (address ?? query) };
}

/** By lower-cased name; the first of a name counts. */
function parametersOf(query: string): Parameters {
  const parameters = new Map<string, string>();
  for (const pair of query.split('&')) {
    const equals = pair.indexOf('=');
    if (equals <= 0) continue;
    const name = decoded(pair.slice(0, equals)).toLowerCase();
    if (!parameters.has(name)) parameters.set(name, decoded(pair.slice(equals + 1)));
  }
  return parameters;
}

function decoded(text: string): string {
  const spaced = text.replaceAll('+', ' ');
  try {
    return decodeURIComponent(spaced);
  } catch {
    return spaced;
  }
}

function pointIn(text: string | undefined): LatLon | null {
  const match = LABELLED_POINT.exec(text ?? '');
  return match && validPoint(match);
}

/** The point of a link; null for "0,0", by which links say that they have none. */
function validPoint([, latText, lonText]: RegExpExecArray): LatLon | null {
  const [lat, lon] = [+latText, +lonText];
  return Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && (lat !== 0 || lon !== 0) ? { lat, lon } : null;
}

function collapsed(text: string | undefined): string | null {
  return text?.replace(/\s+/g, ' ').trim() || null;
}

function commaParts(text: string): string[] {
  return text
    .split(',')
    .map(part => part.trim())
    .filter(Boolean);
}

/** A country, a postcode or a district: the search knows none of them. */
function isBeyondStreet(part: string): boolean {
  return (
    ['ukraine', 'україна', 'украина'].includes(part.toLowerCase()) ||
    /^(?:\p{L}{2}\s*)?\d{5}(?:-\d{4})?$/u.test(part) ||
    /\b(?:oblast|region|raion|district)\b|област|район/i.test(part)
  );
}

function isHouse(part: string | undefined): boolean {
  return part !== undefined && /^\d[\p{L}\d/-]*$/u.test(part);
}
