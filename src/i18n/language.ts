import { getLocales } from '../platform/device';
import { storedValue, word } from '../platform/observable';

export type Language = 'uk' | 'en';

export type LanguagePreference = 'system' | Language;

export const languagePreference = storedValue<LanguagePreference>(
  'language-preference',
  word('system', 'uk', 'en'),
);

/** The first language of the user's list that the app speaks; whoever reads Russian here reads Ukrainian too. */
export function systemLanguage(locales: readonly { languageCode: string | null }[]): Language {
  for (const { languageCode } of locales) {
    if (languageCode === 'uk' || languageCode === 'ru') return 'uk';
    if (languageCode === 'en') return 'en';
  }
  return 'en';
}

/** The language as chosen and set in the system at this moment, for code outside the screens. */
export function languageNow(): Language {
  const preference = languagePreference.get();
  return preference === 'system' ? systemLanguage(getLocales()) : preference;
}
