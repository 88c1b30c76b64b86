import type { Described, Tags } from './feature';
import { namesOf } from './mapNames';

/** Layer and class of land and water by tags; an area takes the first entry of each layer that fits. */
const AREAS: [layer: string, areaClass: string, tags: Record<string, string[]>][] = [
  ['water', 'swimming_pool', { leisure: ['swimming_pool'] }],
  ['water', 'dock', { waterway: ['dock'] }],
  ['water', 'river', { waterway: ['riverbank'], water: ['river', 'canal', 'stream'] }],
  ['water', 'lake', { natural: ['water'], landuse: ['reservoir', 'basin', 'salt_pond'] }],
  ['landcover', 'wood', { natural: ['wood'], landuse: ['forest'] }],
  [
    'landcover',
    'grass',
    {
      leisure: ['park', 'garden', 'golf_course', 'common'],
      landuse: ['grass', 'meadow', 'village_green', 'recreation_ground', 'allotments', 'flowerbed'],
      natural: ['grassland', 'heath', 'scrub'],
    },
  ],
  ['landcover', 'farmland', { landuse: ['farmland', 'farm', 'orchard', 'vineyard', 'plant_nursery'] }],
  ['landcover', 'wetland', { natural: ['wetland'] }],
  ['landcover', 'sand', { natural: ['sand', 'beach'] }],
  ['landcover', 'rock', { natural: ['bare_rock', 'scree'] }],
  ['landuse', 'cemetery', { landuse: ['cemetery'], amenity: ['grave_yard'] }],
  ['landuse', 'hospital', { amenity: ['hospital'] }],
  ['landuse', 'school', { amenity: ['school', 'kindergarten'] }],
  ['landuse', 'university', { amenity: ['university', 'college'] }],
  ['landuse', 'stadium', { leisure: ['stadium', 'sports_centre'] }],
  ['landuse', 'pitch', { leisure: ['pitch', 'track'] }],
  ['landuse', 'playground', { leisure: ['playground'] }],
  ['landuse', 'military', { landuse: ['military'] }],
  ['landuse', 'railway', { landuse: ['railway'] }],
  ['landuse', 'industrial', { landuse: ['industrial', 'garages', 'port'] }],
  ['landuse', 'quarry', { landuse: ['quarry', 'landfill'] }],
  ['landuse', 'commercial', { landuse: ['commercial'] }],
  ['landuse', 'retail', { landuse: ['retail'] }],
  ['landuse', 'residential', { landuse: ['residential'] }],
  ['park', 'national_park', { boundary: ['national_park'] }],
  ['park', 'nature_reserve', { leisure: ['nature_reserve'] }],
  ['aeroway', 'runway', { aeroway: ['runway'] }],
  ['aeroway', 'taxiway', { aeroway: ['taxiway'] }],
  ['aeroway', 'apron', { aeroway: ['apron'] }],
  ['transportation', 'pier', { man_made: ['pier'] }],
];

const BUILDING_MIN_ZOOM = 13;
const LEVEL_M = 3.2;
/** Height of a building that tells none. */
const USUAL_HEIGHT_M = 5;

/** What a closed way or a multipolygon is as an area. `minZoom` is the zoom from which its size shows. */
export function describeArea(tags: Tags, minZoom: number): Described[] {
  const described: Described[] = [];
  for (const [layer, areaClass, wanted] of AREAS) {
    if (described.some(found => found.layer === layer)) continue;
    const match = Object.entries(wanted).find(([key, values]) => values.includes(tags[key]));
    if (!match) continue;
    const properties: Described['properties'] = { class: areaClass };
    if (layer === 'landcover') properties.subclass = tags[match[0]];
    if (layer === 'water' && tags.intermittent === 'yes') properties.intermittent = 1;
    if (layer === 'park') Object.assign(properties, namesOf(tags));
    described.push({ layer, properties, minZoom });
  }
  if (isPlaza(tags)) {
    const properties = { class: 'path', subclass: tags.highway };
    described.push({ layer: 'transportation', properties, minZoom: Math.max(minZoom, 13) });
  }
  const isPart = isSet(tags['building:part']);
  if ((isSet(tags.building) || isPart) && tags.location !== 'underground') {
    described.push({
      layer: 'building',
      properties: heights(tags),
      minZoom: Math.max(minZoom, BUILDING_MIN_ZOOM),
    });
  }
  return described;
}

/** A closed street is a square only when it says so; otherwise it runs round a block. */
export function isPlaza({ highway, area }: Tags): boolean {
  return area === 'yes' && (highway === 'pedestrian' || highway === 'footway');
}

function heights(tags: Tags): { render_height: number; render_min_height?: number } {
  const top = metres(tags.height) ?? levels(tags['building:levels']) ?? USUAL_HEIGHT_M;
  const bottom = metres(tags.min_height) ?? levels(tags['building:min_level']) ?? 0;
  return { render_height: Math.max(top, bottom), render_min_height: bottom || undefined };
}

function metres(text: string | undefined): number | undefined {
  const value = Number.parseFloat(text?.replace(',', '.') ?? '');
  return value > 0 && value < 1000 ? Math.round(value) : undefined;
}

function levels(text: string | undefined): number | undefined {
  const value = metres(text);
  return value === undefined ? undefined : Math.round(value * LEVEL_M);
}

function isSet(value: string | undefined): boolean {
  return value !== undefined && value !== 'no' && value !== 'none';
}
