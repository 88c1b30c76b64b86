import type { Described, Tags } from './feature';
import { namesOf } from './mapNames';

/** Road classes by the tag `highway`, with the zoom from which they help to find one's way. */
const ROADS: Record<string, [roadClass: string, minZoom: number]> = {
  motorway: ['motorway', 4],
  trunk: ['trunk', 5],
  primary: ['primary', 7],
  secondary: ['secondary', 9],
  tertiary: ['tertiary', 11],
  unclassified: ['minor', 12],
  residential: ['minor', 12],
  living_street: ['minor', 12],
  road: ['minor', 12],
  service: ['service', 13],
  busway: ['busway', 13],
  track: ['track', 13],
  pedestrian: ['path', 13],
  footway: ['path', 14],
  cycleway: ['path', 14],
  bridleway: ['path', 14],
  path: ['path', 14],
  steps: ['path', 14],
};

const RAILWAYS: Record<string, [railClass: string, minZoom: number]> = {
  rail: ['rail', 8],
  narrow_gauge: ['rail', 10],
  funicular: ['rail', 13],
  subway: ['transit', 13],
  light_rail: ['transit', 13],
  monorail: ['transit', 13],
  tram: ['transit', 13],
};

const WATERWAYS: Record<string, number> = { river: 9, canal: 11, stream: 13, drain: 14, ditch: 14 };

const RAMP_MIN_ZOOM = 11;
const NAME_MIN_ZOOM = 13;

/** What a way is as a line: road, railway, watercourse, runway, ferry or pier. */
export function describeLine(tags: Tags): Described[] {
  return [...describeRoad(tags), ...describeRail(tags), ...describeOther(tags)];
}

function describeRoad(tags: Tags): Described[] {
  const { highway = '' } = tags;
  const ramp = highway.endsWith('_link');
  const [roadClass, classZoom] = ROADS[ramp ? highway.slice(0, -'_link'.length) : highway] ?? [];
  if (!roadClass || !classZoom) return [];
  const minZoom = ramp ? Math.max(classZoom, RAMP_MIN_ZOOM) : tags.service ? 14 : classZoom;
  const road = { class: roadClass, subclass: roadClass === 'path' ? highway : undefined };
  const line: Described = {
    layer: 'transportation',
    properties: {
      ...road,
      ...crossing(tags),
      ramp: ramp ? 1 : undefined,
      service: tags.service,
      oneway: onewayOf(tags),
    },
    minZoom,
    level: levelOf(tags),
  };
  const names = namesOf(tags);
  // Several numbers are written with semicolons between them; the first is the road's own.
  const ref = tags.ref?.split(';')[0].trim() || undefined;
  if (!names.name && !ref) return [line];
  const label: Described = {
    layer: 'transportation_name',
    properties: { ...names, ...road, ref, ref_length: ref?.length },
    minZoom: classZoom < ROADS.tertiary[1] ? classZoom : Math.max(classZoom, NAME_MIN_ZOOM),
  };
  return [line, label];
}

function onewayOf({ oneway, junction, highway }: Tags): 1 | -1 | undefined {
  if (oneway === '-1' || oneway === 'reverse') return -1;
  if (oneway === 'yes' || oneway === '1' || oneway === 'true') return 1;
  const implied = junction === 'roundabout' || highway === 'motorway';
  return oneway === undefined && implied ? 1 : undefined;
}

function describeRail(tags: Tags): Described[] {
  const [railClass, minZoom] = RAILWAYS[tags.railway ?? ''] ?? [];
  if (!railClass || !minZoom) return [];
  return [
    {
      layer: 'transportation',
      properties: { class: railClass, subclass: tags.railway, service: tags.service, ...crossing(tags) },
      // Sidings and yards only matter next to them.
      minZoom: tags.service ? 14 : minZoom,
      level: levelOf(tags),
    },
  ];
}

function describeOther(tags: Tags): Described[] {
  const described: Described[] = [];
  const waterway = WATERWAYS[tags.waterway ?? ''];
  if (waterway) {
    described.push({
      layer: 'waterway',
      properties: { class: tags.waterway, ...namesOf(tags), ...crossing(tags) },
      minZoom: waterway,
    });
  }
  if (tags.aeroway === 'runway' || tags.aeroway === 'taxiway') {
    described.push({ layer: 'aeroway', properties: { class: tags.aeroway }, minZoom: 10 });
  }
  if (tags.route === 'ferry') {
    described.push({ layer: 'transportation', properties: { class: 'ferry' }, minZoom: 9 });
  }
  if (tags.man_made === 'pier') {
    described.push({ layer: 'transportation', properties: { class: 'pier' }, minZoom: 13 });
  }
  return described;
}

function crossing(tags: Tags): { brunnel?: string } {
  const brunnel = ['bridge', 'tunnel', 'ford'].find(key => tags[key] && tags[key] !== 'no');
  return { brunnel };
}

function levelOf(tags: Tags): number {
  const level = Number.parseInt(tags.layer ?? '', 10);
  if (Number.isFinite(level)) return level;
  const { brunnel } = crossing(tags);
  return brunnel === 'bridge' ? 1 : brunnel === 'tunnel' ? -1 : 0;
}
