/*
 * Words a search result in two lines. `resultTitle` joins the name with the house and the
 * entrance, and `resultDetail` chooses by the kind of result what to say about it and its
 * settlement. `addressName` reuses both for a single address and can borrow a settlement found
 * separately.
 */
import { LANGUAGES, type Language, localName } from '../../i18n/languages';
import type { Translate } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { SearchResult } from '../../nav/search/results';

/**
 * Place tags not listed here read as an area.
 */
const PLACE_KIND_TEXT: Partial<Record<string, TextKey>> = {
  'place=city': 'placeCity',
  'place=town': 'placeTown',
  'place=village': 'placeVillage',
  'place=hamlet': 'placeVillage',
};

/**
 * Several tags may share one text; those not listed go through the fallbacks in `poiKind`.
 */
const POI_KIND_TEXT: Partial<Record<string, TextKey>> = {
  'amenity=fuel': 'poiFuel',
  'amenity=charging_station': 'poiCharging',
  'amenity=parking': 'poiParking',
  'amenity=cafe': 'poiCafe',
  'amenity=restaurant': 'poiRestaurant',
  'amenity=fast_food': 'poiRestaurant',
  'amenity=pharmacy': 'poiPharmacy',
  'amenity=hospital': 'poiHospital',
  'amenity=clinic': 'poiHospital',
  'amenity=school': 'poiSchool',
  'amenity=bank': 'poiBank',
  'shop=supermarket': 'poiShop',
  'shop=convenience': 'poiShop',
  'shop=mall': 'poiShop',
  'shop=car_repair': 'poiCarService',
  'amenity=car_wash': 'poiCarService',
  'tourism=hotel': 'poiHotel',
  'railway=station': 'poiStation',
  'railway=halt': 'poiStation',
  'aeroway=aerodrome': 'poiAirport',
};

/** First line of a search result: its name, and of an address the house and the entrance. */
export function resultTitle(result: SearchResult, language: Language, t: Translate): string {
  const { house, entrance } = result;
  // A null house or entrance is dropped with its comma. House 22 and entrance 3 give
  // "Khreshchatyk, 22, entrance 3".
  const parts = [localName(result, language), house, entrance && fill(t('searchEntrance'), { n: entrance })];
  return parts.filter(Boolean).join(', ');
}

/** Second line: what it is, and where. It may be empty. */
export function resultDetail(result: SearchResult, language: Language, t: Translate): string {
  const { kind, tag } = result;
  const settlement = result.settlement && localName(result.settlement, language);
  if (kind === 'place') return joined(t(PLACE_KIND_TEXT[tag] ?? 'placeArea'), settlement);
  if (kind === 'poi') return joined(poiKind(tag, language, t), settlement);
  // For addresses and streets the settlement replaces the word for the kind and is not added to
  // it.
  return settlement || t(kind === 'address' ? 'searchAddress' : 'searchStreet');
}

function poiKind(tag: string, language: Language, t: Translate): string {
  const listed = POI_KIND_TEXT[tag];
  if (listed) return t(listed);
  // The default covers a tag without "=", which would otherwise leave `value` undefined.
  const [key, value = ''] = tag.split('=');
  const { placeKinds } = LANGUAGES[language];
  // From the exact to the vague: the whole tag, then its key, then the raw value, where
  // "ice_cream" becomes "ice cream".
  return placeKinds[tag] ?? placeKinds[key] ?? value.replaceAll('_', ' ');
}

/** An address in two lines: the second says where it is, by the settlement around when it names none itself. */
export function addressName(
  address: SearchResult,
  settlement: SearchResult | null,
  { language, t }: { language: Language; t: Translate },
): { title: string; detail: string } {
  // With no settlement from either side, `resultDetail` still gives the word for the kind, so the
  // detail is not empty.
  const isPlaced = address.settlement || !settlement;
  return {
    title: resultTitle(address, language, t),
    detail: isPlaced ? resultDetail(address, language, t) : resultTitle(settlement, language, t),
  };
}

/**
 * Without the filter, an empty kind or a null settlement would leave a stray separator.
 */
function joined(...parts: (string | null)[]): string {
  return parts.filter(Boolean).join(' · ');
}
