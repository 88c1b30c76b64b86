import { english } from './en/english';
import type { LanguageRecord, PlaceNames } from './languageRecord';
import { ukrainian } from './uk/ukrainian';

export type Language = 'en' | 'uk';

/** In the order in which the settings offer them. */
export const LANGUAGES: Readonly<Record<Language, LanguageRecord>> = { en: english, uk: ukrainian };

export const LANGUAGE_CODES = Object.keys(LANGUAGES) as Language[];

/** A place's name as the driver reads it. */
export function localName(place: PlaceNames, language: Language): string {
  return place[LANGUAGES[language].placeName] || place.name;
}
