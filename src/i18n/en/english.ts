/*
 * Describes English to the rest of the app in one record: its texts together with the marks,
 * units, compass points and name fields that depend on the language. The texts come in through the
 * strings module and not from the groups directly, so this record uses the same table as other
 * users of that module. The LanguageRecord type checks the shape at compile time.
 */
import type { LanguageRecord } from '../languageRecord';
import { en } from '../strings';

/**
 * The label is the key of a text, not the text itself: englishLanguage stands in the settings
 * group and reads "English", so renaming that key means changing it here too. The compass points
 * run clockwise from north in steps of 45 degrees, so the order carries meaning: index 2 is E at
 * 90 degrees and index 7 is NW at 315. The tile name fields go from the English name through the
 * Latin one to the plain name, while outlines list only the plain name. English adds no entries of
 * its own for place kinds.
 */
export const english: LanguageRecord = {
  texts: en,
  label: 'englishLanguage',
  speechTag: 'en-US',
  spokenFor: ['en'],
  decimalMark: '.',
  units: { m: 'm', km: 'km' },
  compassPoints: ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW'],
  placeName: 'nameEn',
  tileNames: ['name:en', 'name:latin', 'name'],
  outlineNames: ['name'],
  placeKinds: {},
};
