import { EdgeFlag, Oneway, ROAD_CLASS_NAMES, type RoadClass } from '../../src/nav/mapmatch/graph/graphFormat';

type Tags = Record<string, string>;

/** What a way's tags say of a road for cars. */
export interface RoadTags {
  cls: RoadClass;
  oneway: Oneway;
  /** `EdgeFlag` bits. */
  flags: number;
  /** 0 for none. */
  maxspeedKph: number;
  /** Whether the tags themselves place the road inside or outside a built-up area. */
  urban: boolean | null;
}

/** Null for what no car may or can drive on. */
export function roadTags(tags: Tags): RoadTags | null {
  const highway = tags.highway ?? '';
  const isLink = highway.endsWith('_link');
  const cls = (ROAD_CLASS_NAMES as readonly string[]).indexOf(highway.replace(/_link$/, ''));
  const access = accessOf(tags) ?? 'yes';
  if (cls < 0 || tags.area === 'yes' || CLOSED.has(access)) return null;

  const isRoundabout = tags.junction === 'roundabout' || tags.junction === 'circular';
  const flags =
    EdgeFlag.attributes |
    (isLink ? EdgeFlag.link : 0) |
    (isRoundabout ? EdgeFlag.roundabout : 0) |
    (isSet(tags.tunnel) ? EdgeFlag.tunnel : 0) |
    (isSet(tags.bridge) ? EdgeFlag.bridge : 0) |
    (PRIVATE.has(access) ? EdgeFlag.private : 0) |
    (access === 'destination' ? EdgeFlag.noThrough : 0) |
    (MINOR_SERVICE.has(tags.service ?? '') ? EdgeFlag.minorService : 0) |
    (isUnpaved(tags) ? EdgeFlag.unpaved : 0);
  const oneway = onewayOf(tags.oneway, isRoundabout || highway === 'motorway');
  return {
    cls: cls as RoadClass,
    oneway,
    flags,
    maxspeedKph: maxspeedKph(tags.maxspeed),
    urban: urbanByTag(tags),
  };
}

const CLOSED = new Set([
  'no',
  'agricultural',
  'forestry',
  'agricultural;forestry',
  'emergency',
  'psv',
  'bus',
  'official',
]);
const PRIVATE = new Set(['private', 'permit', 'residents', 'employees', 'delivery', 'military']);
const MINOR_SERVICE = new Set(['driveway', 'parking_aisle', 'drive-through', 'emergency_access']);
const UNPAVED = new Set(
  'unpaved ground dirt earth gravel fine_gravel pebblestone sand mud grass compacted clay rock woodchips'.split(
    ' ',
  ),
);

/** Whether something on the road lets no car pass. Gates do, unless they say otherwise. */
export function closesRoad(tags: Tags): boolean {
  if (!tags.barrier) return false;
  const access = accessOf(tags);
  return access === undefined ? IMPASSABLE.has(tags.barrier) : CLOSED.has(access);
}

const IMPASSABLE = new Set(
  'bollard block jersey_barrier chain log debris planter wall fence rope stile cycle_barrier'.split(' '),
);

/** What the tags say of cars, the most special one first. */
function accessOf(tags: Tags): string | undefined {
  return tags.motorcar ?? tags.motor_vehicle ?? tags.vehicle ?? tags.access;
}

function isSet(value: string | undefined): boolean {
  return value !== undefined && value !== 'no';
}

function isUnpaved(tags: Tags): boolean {
  if (tags.surface) return UNPAVED.has(tags.surface);
  return tags.highway === 'track' && tags.tracktype !== 'grade1';
}

function onewayOf(value: string | undefined, implied: boolean): Oneway {
  if (value === '-1' || value === 'reverse') return Oneway.backward;
  if (value === 'yes' || value === 'true' || value === '1') return Oneway.forward;
  return implied && value !== 'no' ? Oneway.forward : Oneway.none;
}

const KPH_PER_MPH = 1.609344;
/** The national limits, as they are signed at the edge of a town or of a motorway. */
const NATIONAL_KPH: Record<string, number> = { 'UA:urban': 50, 'UA:rural': 90, 'UA:motorway': 130 };

/** 0 for a text that gives no number. */
export function maxspeedKph(text = ''): number {
  const [, number, unit] = /^(\d+(?:\.\d+)?) ?(km\/h|kph|mph)?$/.exec(text) ?? [];
  const kph = number ? Number(number) * (unit === 'mph' ? KPH_PER_MPH : 1) : (NATIONAL_KPH[text] ?? 0);
  return kph <= 255 ? Math.round(kph) : 0;
}

function urbanByTag(tags: Tags): boolean | null {
  const zones = [tags['zone:traffic'], tags['maxspeed:type'], tags['source:maxspeed'], tags.maxspeed].join(
    ' ',
  );
  if (/\b[A-Z]{2}:urban\b/.test(zones)) return true;
  return /\b[A-Z]{2}:rural\b/.test(zones) ? false : null;
}
