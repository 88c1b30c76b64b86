import { getLocales } from '../platform/device';
import { storedValue, word } from '../platform/observable';
import { LANGUAGE_CODES, LANGUAGES, type Language } from './languages';

export type LanguagePreference = 'system' | Language;

export const languagePreference = storedValue<LanguagePreference>(
  'language-preference',
  word('system', ...LANGUAGE_CODES),
);

/** The first language of the user's list that the app speaks, else English. */
export function systemLanguage(locales: readonly { languageCode: string | null }[]): Language {
  for (const { languageCode } of locales) {
    const spoken = LANGUAGE_CODES.find(code => LANGUAGES[code].spokenFor.includes(languageCode ?? ''));
    if (spoken) return spoken;
  }
  return 'en';
}

/** The language as chosen and set in the system at this moment, for code outside the screens. */
export function languageNow(): Language {
  const preference = languagePreference.get();
  return preference === 'system' ? systemLanguage(getLocales()) : preference;
}
