/*
 * Gives places one look and one wording: tables keyed by category, and functions that build the
 * name, the detail line, the opening hours and the cost of a detour. `placeDetail` joins the side,
 * the fuels and the hours, and leaves the arithmetic of the week to `hoursText`. The current time
 * is passed in and not read here, so a text is only as fresh as the caller's clock.
 */
import type { Translate } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { openAt, weekMinute } from '../../nav/search/openingHours';
import { PLACE_CATEGORIES, type PlaceCategory, PlaceFlag, WEEK_MIN } from '../../nav/search/searchFormat';
import type { IndexPlace } from '../../nav/search/stops';
import type { IconName } from '../../platform/symbolIcon';
import type { RoadSide } from '../../services/routing/maneuver';
import { detourMinutes } from '../../services/routing/search/detourSearch';

/** How places for a stop look and read on every screen. */

export const STOP_CATEGORIES = PLACE_CATEGORIES.filter(category => category !== null);

/**
 * This table and the others typed by `PlaceCategory` must name every category, so a new one does
 * not compile until it has its icon, colour and texts.
 */
export const CATEGORY_ICON: Record<PlaceCategory, IconName> = {
  fuel: 'local_gas_station',
  charging: 'ev_station',
  cafe: 'local_cafe',
  food: 'restaurant',
  pharmacy: 'local_pharmacy',
  parking: 'local_parking',
};

/** By day and by night, under a white icon. */
export const CATEGORY_COLOR: Record<PlaceCategory, string> = {
  fuel: '#4898FF',
  charging: '#2E9B5F',
  cafe: '#D97200',
  food: '#D97200',
  pharmacy: '#5D60BE',
  parking: '#4898FF',
};

export const CATEGORY_LABEL: Record<PlaceCategory, TextKey> = {
  fuel: 'catFuel',
  charging: 'catCharging',
  cafe: 'catCafe',
  food: 'catFood',
  pharmacy: 'catPharmacy',
  parking: 'catParking',
};

/**
 * Stands in for the name of a single place, while `CATEGORY_LABEL` names the whole category.
 */
const NAMELESS: Record<PlaceCategory, TextKey> = {
  fuel: 'poiFuel',
  charging: 'poiCharging',
  cafe: 'poiCafe',
  food: 'placeFood',
  pharmacy: 'poiPharmacy',
  parking: 'poiParking',
};

const DAY_MIN = 1440;

export function placeName({ name, category }: Pick<IndexPlace, 'name' | 'category'>, t: Translate): string {
  // An empty name falls back to the category just as null does.
  return name || t(NAMELESS[category]);
}

/** The side of the road, the fuels and the opening hours, as far as they are known. */
export function placeDetail(
  { category, flags, hours }: Pick<IndexPlace, 'category' | 'flags' | 'hours'>,
  side: RoadSide | null | undefined,
  t: Translate,
  nowMs: number,
): string {
  // Unknown parts come out as null, undefined, false or an empty string, and the filter drops them
  // together with their separator.
  const parts = [
    side && t(side === 'left' ? 'sideLeft' : 'sideRight'),
    category === 'fuel' && fuels(flags, t),
    openingText(flags, hours, t, nowMs),
  ];
  return parts.filter(Boolean).join(' · ');
}

function fuels(flags: number, t: Translate): string {
  const kinds: [flag: number, name: string][] = [
    [PlaceFlag.diesel, t('fuelDiesel')],
    [PlaceFlag.octane92, '92'],
    [PlaceFlag.octane95, '95'],
    [PlaceFlag.octane98, '98'],
    [PlaceFlag.lpg, t('fuelLpg')],
  ];
  // The flags are bits of one number; the fuels are told in the order of the list above.
  return kinds
    .filter(([flag]) => flags & flag)
    .map(([, name]) => name)
    .join(', ');
}

function openingText(flags: number, hours: number[] | null, t: Translate, nowMs: number): string {
  // The flag wins over any hours. A time of 0 means that the clock is not known yet, so the hours
  // are left out. An empty list of hours still goes on and reads as closed.
  if (flags & PlaceFlag.open24h) return t('open24h');
  return hours && nowMs > 0 ? hoursText(hours, new Date(nowMs), t) : '';
}

/** Until when a place is open or closed. */
export function hoursText(hours: readonly number[], date: Date, t: Translate): string {
  const minute = weekMinute(date);
  const { open, until } = openAt(hours, minute);
  if (until === null) return t(open ? 'open24h' : 'closedAlways');
  // Wraps a time at or past the end of the week: 10620 becomes 540, Monday 9:00.
  const at = until % WEEK_MIN;
  const time = `${Math.floor((at % DAY_MIN) / 60)}:${String(at % 60).padStart(2, '0')}`;
  // Adding a week keeps the distance positive when the time lies in the next one. From Saturday
  // 20:00, minute 8400, to Monday 9:00, minute 540, it is 2220, so the weekday is needed; from
  // Sunday 20:00 it is 780, and the time alone is clear.
  const isWithinDay = (at - minute + WEEK_MIN) % WEEK_MIN < DAY_MIN;
  // The translated string must hold seven names, Monday first, parted by single spaces.
  const day = t('weekdaysShort').split(' ')[Math.floor(at / DAY_MIN)];
  return t(open ? 'openUntil' : 'closedUntil').replace('{time}', isWithinDay ? time : `${day} ${time}`);
}

/** What a stop costs: undefined while it is being worked out, null when no way leads there and back. */
export function detourText(detourS: number | null | undefined, t: Translate): string {
  if (detourS === undefined) return t('alongCounting');
  if (detourS === null) return t('detourNone');
  // Rounding comes before the choice of words, so 29 seconds still read as on the way.
  const minutes = detourMinutes(detourS);
  return minutes === 0 ? t('alongOnTheWay') : t('alongDetour').replace('{n}', String(minutes));
}
