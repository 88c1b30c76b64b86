import { getLocales } from '../platform/device';
import { getText } from '../platform/keyValue';

export type Language = 'uk' | 'en';

export type LanguagePreference = 'system' | Language;

/** Holds the bare word, without JSON quotes. */
export const PREFERENCE_KEY = 'language-preference';

/** The first language of the user's list that the app speaks; whoever reads Russian here reads Ukrainian too. */
export function systemLanguage(locales: readonly { languageCode: string | null }[]): Language {
  for (const { languageCode } of locales) {
    if (languageCode === 'uk' || languageCode === 'ru') return 'uk';
    if (languageCode === 'en') return 'en';
  }
  return 'en';
}

export function preferenceFrom(stored: string | null): LanguagePreference {
  return stored === 'uk' || stored === 'en' ? stored : 'system';
}

/** The language as stored and set in the system at this moment, for code outside the screens. */
export function languageNow(): Language {
  const preference = storedPreference();
  return preference === 'system' ? systemLanguage(getLocales()) : preference;
}

function storedPreference(): LanguagePreference {
  try {
    return preferenceFrom(getText(PREFERENCE_KEY));
  } catch {
    // A notification in the system's language is better than none.
    return 'system';
  }
}
