import type { Described, Tags } from './feature';
import { namesOf } from './mapNames';

/**
 * Places of interest by class, most sought-after first: where places are dense, the map shows the first ones.
 * What is not listed only clutters a driver's map.
 */
export const POI_CLASSES: [poiClass: string, tags: Record<string, string[]>][] = [
  ['fuel', { amenity: ['fuel', 'charging_station'] }],
  ['railway', { railway: ['station', 'halt', 'tram_stop', 'subway_entrance'] }],
  ['hospital', { amenity: ['hospital', 'clinic'] }],
  ['bus', { amenity: ['bus_station'], highway: ['bus_stop'] }],
  ['ferry_terminal', { amenity: ['ferry_terminal'] }],
  ['parking', { amenity: ['parking'] }],
  ['pharmacy', { amenity: ['pharmacy'] }],
  ['park', { leisure: ['park'] }],
  ['stadium', { leisure: ['stadium'] }],
  ['police', { amenity: ['police'] }],
  ['town_hall', { amenity: ['townhall', 'courthouse'] }],
  ['museum', { tourism: ['museum', 'gallery'] }],
  ['theatre', { amenity: ['theatre', 'arts_centre'] }],
  ['attraction', { tourism: ['attraction', 'viewpoint', 'theme_park'], historic: ['castle', 'fort'] }],
  ['zoo', { tourism: ['zoo'] }],
  ['college', { amenity: ['university', 'college'] }],
  ['grocery', { shop: ['supermarket', 'convenience'], amenity: ['marketplace'] }],
  ['shop', { shop: ['mall', 'department_store', 'doityourself'] }],
  ['lodging', { tourism: ['hotel', 'hostel', 'motel', 'guest_house'] }],
  ['cinema', { amenity: ['cinema'] }],
  ['place_of_worship', { amenity: ['place_of_worship'] }],
  ['cemetery', { landuse: ['cemetery'] }],
  ['car', { shop: ['car_repair', 'tyres', 'car_parts', 'car'], amenity: ['car_wash'] }],
  ['school', { amenity: ['school', 'kindergarten'] }],
  ['library', { amenity: ['library'] }],
  ['post', { amenity: ['post_office'] }],
  ['bank', { amenity: ['bank'] }],
  ['fast_food', { amenity: ['fast_food'] }],
  ['cafe', { amenity: ['cafe', 'ice_cream'] }],
  ['restaurant', { amenity: ['restaurant', 'food_court'] }],
  ['bar', { amenity: ['bar', 'pub', 'nightclub'] }],
  ['monument', { historic: ['monument', 'memorial'] }],
];

const POI_BY_TAG = new Map(
  POI_CLASSES.flatMap(([poiClass, tags], importance) =>
    Object.entries(tags).flatMap(([key, values]) =>
      values.map(value => [`${key}=${value}`, { poiClass, importance }] as const),
    ),
  ),
);
const POI_KEYS = [...new Set(POI_CLASSES.flatMap(([, tags]) => Object.keys(tags)))];

const PLACES: Record<string, number> = {
  country: 1,
  state: 4,
  city: 5,
  town: 7,
  island: 9,
  village: 10,
  suburb: 11,
  hamlet: 12,
  quarter: 12,
  neighbourhood: 13,
  isolated_dwelling: 13,
};

const DETAIL_ZOOM = 14;

/** Letters that fit three lines under an icon. Longer names would cover the street; the search has them. */
const LONGEST_POI_NAME = 40;

/** What a node, or the middle of an area, is as a point. */
export function describePoint(tags: Tags): Described[] {
  const described: Described[] = [];
  const poi = describePoi(tags);
  if (poi) described.push(poi);
  const housenumber = tags['addr:housenumber'];
  if (housenumber)
    described.push({ layer: 'housenumber', properties: { housenumber }, minZoom: DETAIL_ZOOM });
  const names = namesOf(tags);
  if (!names.name) return described;
  if (tags.aeroway === 'aerodrome') {
    described.push({ layer: 'aerodrome_label', properties: { ...names, iata: tags.iata }, minZoom: 9 });
  }
  if (tags.place === 'sea' || tags.natural === 'bay') {
    const waterClass = tags.place === 'sea' ? 'sea' : 'bay';
    described.push({ layer: 'water_name', properties: { ...names, class: waterClass }, minZoom: 9 });
  }
  return described;
}

/** Settlements and their parts are labelled from their nodes only: areas repeat them. */
export function describePlace(tags: Tags): Described[] {
  const minZoom = PLACES[tags.place ?? ''];
  const names = namesOf(tags);
  if (minZoom === undefined || !names.name) return [];
  const population = Number.parseInt(tags.population?.replace(/\D/g, '') ?? '', 10) || 0;
  const capital = tags.capital === 'yes' ? 2 : undefined;
  const properties = { ...names, class: tags.place, rank: placeRank(population), capital };
  return [{ layer: 'place', properties, minZoom }];
}

/** 1 for a million people and more, one higher for each halving. */
function placeRank(population: number): number {
  return 1 + Math.max(0, Math.round(Math.log2(1e6 / Math.max(population, 100))));
}

function describePoi(tags: Tags): Described | null {
  const key = POI_KEYS.find(key => tags[key] && POI_BY_TAG.has(`${key}=${tags[key]}`));
  if (!key) return null;
  const { poiClass, importance } = POI_BY_TAG.get(`${key}=${tags[key]}`)!;
  const subclass = tags.railway === 'station' && tags.station === 'subway' ? 'subway' : tags[key];
  const names = namesOf(tags);
  const fits = (names.name?.length ?? 0) <= LONGEST_POI_NAME;
  const isStation = ['station', 'halt', 'subway'].includes(subclass);
  return {
    layer: 'poi',
    // The importance becomes a rank among the neighbours once they are known.
    properties: { ...(fits && names), class: poiClass, subclass, rank: importance },
    minZoom: isStation ? 12 : poiClass === 'fuel' ? 13 : DETAIL_ZOOM,
  };
}
