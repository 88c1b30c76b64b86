/*
 * Joins the Ukrainian texts with the number, unit, compass and map-name conventions of the
 * language.
 */
import type { LanguageRecord } from '../languageRecord';
import { uk } from '../strings';
import { placeKindsUk } from './placeKinds';

/**
 * `compassPoints` runs clockwise from north in steps of 45°, so index 2 is east.
 */
export const ukrainian: LanguageRecord = {
  texts: uk,
  label: 'ukrainianLanguage',
  speechTag: 'uk-UA',
  // Whoever reads Russian here reads Ukrainian too.
  spokenFor: ['uk', 'ru'],
  decimalMark: ',',
  units: { m: 'м', km: 'км' },
  compassPoints: ['Пн', 'ПнСх', 'Сх', 'ПдСх', 'Пд', 'ПдЗх', 'Зх', 'ПнЗх'],
  placeName: 'name',
  tileNames: ['name:uk', 'name'],
  outlineNames: ['name_uk', 'name'],
  placeKinds: placeKindsUk,
};
