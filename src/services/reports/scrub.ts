/*
 * Nothing that tells where a driver is, or which car it is, leaves the phone in a report.
 */

/** Where a word begins, also behind an escaped character of an address: "%2C30.5234". */
const START = '(?:\\b|(?<=%[0-9A-Fa-f]{2}))';
/** VINs have no I, O and Q. */
const VIN = new RegExp(`${START}[0-9A-HJ-NPR-Z]{17}\\b`, 'g');
const COORDINATE = new RegExp(`-?${START}\\d{1,3}\\.\\d{3,}\\b`, 'g');
/** The address of a Bluetooth device, which is one adapter or one car. */
const DEVICE_ADDRESS = new RegExp(`${START}(?:[0-9A-F]{2}:){5}[0-9A-F]{2}\\b`, 'gi');
/** Parts of a road graph, as its errors name them: the one in trouble is the one that the car is on. */
const ROAD = /\b(tile|edge|node|read at) \d+/g;
/** The query of an address, which for places and routes is a position. */
const QUERY = /\?[^\s?=%]*[=%]\S*/g;

const SENSITIVE_KEYS = new Set([
  'lat',
  'lon',
  'lng',
  'latitude',
  'longitude',
  'latdeg',
  'londeg',
  'coord',
  'coords',
  'position',
  'location',
  'rawgnss',
  'vin',
  'vehicle_vin',
  // An address without its question mark, as requests and their spans have it.
  'query_string',
  'http.query',
  'url.query',
]);

const DEEPEST = 6;

export function scrubText(text: string): string {
  return text
    .replace(QUERY, '')
    .replace(VIN, '[vin]')
    .replace(DEVICE_ADDRESS, '[address]')
    .replace(COORDINATE, '[num]')
    .replace(ROAD, '$1 [num]');
}

export function scrubValue(value: unknown, depth = 0): unknown {
  if (depth > DEEPEST) return '[depth]';
  if (typeof value === 'string') return scrubText(value);
  if (typeof value === 'number') return hasTwoDecimals(value) ? value : '[num]';
  if (Array.isArray(value)) return value.map(item => scrubValue(item, depth + 1));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      // What is remembered of cars lies under their VINs.
      scrubText(key),
      SENSITIVE_KEYS.has(key.toLowerCase()) ? '[redacted]' : scrubValue(item, depth + 1),
    ]),
  );
}

function hasTwoDecimals(value: number): boolean {
  return Math.abs(value * 100 - Math.round(value * 100)) < 1e-9;
}

interface Crumb {
  message?: string;
  data?: unknown;
}

interface Span {
  description?: string;
  data?: unknown;
}

/** The parts of an event that can tell something. */
interface ReportEvent {
  user?: unknown;
  message?: string;
  /** The name of the screen or the step. */
  transaction?: string;
  exception?: { values?: { value?: string; stacktrace?: unknown }[] };
  request?: unknown;
  extra?: unknown;
  contexts?: unknown;
  breadcrumbs?: Crumb[];
  spans?: Span[];
}

/** An event or transaction without what is private. Times and ids of spans stay as they are: the service needs them. */
export function scrubEvent({ user: _, ...event }: ReportEvent): object {
  const { exception } = event;
  return {
    ...event,
    ...scrubFields(event, ['message', 'transaction', 'request', 'extra', 'contexts']),
    ...(exception && {
      exception: {
        ...exception,
        values: exception.values?.map(thrown => ({
          ...thrown,
          ...scrubFields(thrown, ['value', 'stacktrace']),
        })),
      },
    }),
    ...(event.breadcrumbs && { breadcrumbs: event.breadcrumbs.map(scrubBreadcrumb) }),
    ...(event.spans && {
      spans: event.spans.map(span => ({ ...span, ...scrubFields(span, ['description', 'data']) })),
    }),
  };
}

export function scrubBreadcrumb(crumb: Crumb): object {
  return { ...crumb, ...scrubFields(crumb, ['message', 'data']) };
}

export function scrubLog(log: { message?: unknown; attributes?: unknown }): object {
  return { ...log, message: scrubText(String(log.message)), ...scrubFields(log, ['attributes']) };
}

/** The named fields that are there, scrubbed. */
function scrubFields<T extends object>(record: T, names: (keyof T)[]): Partial<Record<keyof T, unknown>> {
  const present = names.filter(name => record[name] !== undefined && record[name] !== null);
  return Object.fromEntries(present.map(name => [name, scrubValue(record[name])])) as Partial<
    Record<keyof T, unknown>
  >;
}
