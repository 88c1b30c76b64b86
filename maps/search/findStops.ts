import OpeningHours from 'opening_hours';
import { type PlaceCategory, PlaceFlag, WEEK_MIN } from '../../src/nav/search/searchFormat';
import type { Box, Extract } from '../osm/extract';
import { findFeatures, isClosed } from './findFeatures';
import type { StopPlace } from './writeSearch';

type Tags = Record<string, string>;

const CATEGORIES: Record<string, PlaceCategory> = {
  fuel: 'fuel',
  charging_station: 'charging',
  cafe: 'cafe',
  restaurant: 'food',
  fast_food: 'food',
  food_court: 'food',
  pharmacy: 'pharmacy',
  parking: 'parking',
};

const FUELS: [flag: keyof typeof PlaceFlag, keys: string[]][] = [
  ['diesel', ['fuel:diesel']],
  ['lpg', ['fuel:lpg', 'fuel:LPG']],
  ['octane92', ['fuel:octane_92']],
  ['octane95', ['fuel:octane_95']],
  ['octane98', ['fuel:octane_98']],
];

/** Finds the places where a driver may want to stop on the way. */
export function findStops(extract: Extract, box: Box): StopPlace[] {
  const stops: StopPlace[] = [];
  for (const { tags, position } of findFeatures(extract, box, ['amenity'])) {
    const category = CATEGORIES[tags.amenity];
    if (!category || isClosed(tags)) continue;
    const hours = tags.opening_hours ? weekOf(tags.opening_hours) : null;
    stops.push({
      category,
      name: tags.name ?? tags.brand ?? tags.operator ?? null,
      lat: position[1],
      lon: position[0],
      flags: flagsOf(tags) | (`${hours}` === `0,${WEEK_MIN}` ? PlaceFlag.open24h : 0),
      hours,
    });
  }
  return stops;
}

function flagsOf(tags: Tags): number {
  return FUELS.reduce(
    (flags, [flag, keys]) => (keys.some(key => tags[key] === 'yes') ? flags | PlaceFlag[flag] : flags),
    0,
  );
}

/** A Monday in a week without public holidays or a change of the clocks. */
const ORDINARY_MONDAY = new Date(2025, 4, 12);
const NEXT_MONDAY = new Date(2025, 4, 19);
const MINUTE_MS = 60_000;

/** Opening and closing minutes of an ordinary week in turn; null for a text that gives none. */
export function weekOf(openingHours: string): number[] | null {
  try {
    // Holidays differ by country; in an ordinary week they are never asked for.
    const country = { lat: 50.45, lon: 30.52, address: { country_code: 'ua', state: '' } };
    const schedule = new OpeningHours(openingHours, country);
    const minuteOf = (time: Date) => Math.round((time.getTime() - ORDINARY_MONDAY.getTime()) / MINUTE_MS);
    return schedule
      .getOpenIntervals(ORDINARY_MONDAY, NEXT_MONDAY)
      .flatMap(([from, to, isUnknown]) => (isUnknown ? [] : [minuteOf(from), minuteOf(to)]));
  } catch {
    return null;
  }
}
