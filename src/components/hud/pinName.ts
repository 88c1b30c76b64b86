import { pinLevel } from '../../config/mapPick';
import { localName } from '../../i18n/languages';
import type { Words } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import type { SearchIndex } from '../../nav/search/searchIndex';
import type { MapPick } from '../map/mapPresses';
import { addressName, resultDetail, resultTitle } from '../places/searchText';

export interface DroppedPin extends LatLon {
  pick?: MapPick;
}

export interface PinName {
  title: string;
  /** May be empty. */
  detail: string;
}

export interface PinNaming extends Words {
  /** What names places in the region in use; null without one. */
  index: Pick<SearchIndex, 'settlementAt' | 'nearestAddress'> | null;
}

/** Near enough for a building when the map told no zoom. */
const NEAR_ZOOM = 17;

/** A place's name, as exact as the map was when the finger touched it; null when it has none. */
export function namePin(pin: DroppedPin, { index, language, t }: PinNaming): PinName | null {
  const { zoom = NEAR_ZOOM, street = null, onBuilding = true } = pin.pick ?? {};
  const level = pinLevel(zoom);
  if (!level) return null;
  const settlement = index?.settlementAt(pin) ?? null;
  const words = { language, t };
  const around = settlement ? resultTitle(settlement, language, t) : '';
  if (level === 'building') {
    const address = index?.nearestAddress(pin) ?? null;
    const byAddress = address && addressName(address, settlement, words);
    const byStreet = street && { title: localName(street, language), detail: around };
    const name = onBuilding ? (byAddress ?? byStreet) : (byStreet ?? byAddress);
    if (name) return name;
  }
  return settlement && { title: around, detail: resultDetail(settlement, language, t) };
}
