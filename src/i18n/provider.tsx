import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react';
import { useLocales } from '../platform/device';
import { setPageLanguage } from '../platform/pageLanguage';
import { type LanguagePreference, languageNow, languagePreference, systemLanguage } from './language';
import { LANGUAGE_CODES, LANGUAGES, type Language } from './languages';
import type { StringTable, TextKey } from './strings';

export type Translate = (key: TextKey) => string;

/** A language with its texts. */
export interface Words {
  language: Language;
  t: Translate;
}

export interface I18nValue extends Words {
  preference: LanguagePreference;
  /** Switches the screens at once; resolves when the choice is stored and announced. */
  setPreference(preference: LanguagePreference): Promise<void>;
}

// One function per language for good, so that screens draw again only when the language changes.
const LOOKUPS = Object.fromEntries(
  LANGUAGE_CODES.map(code => [code, (key: TextKey) => LANGUAGES[code].texts[key]]),
) as Record<Language, Translate>;

const setPreference = async (next: LanguagePreference) => languagePreference.set(next);

const I18nContext = createContext<I18nValue | null>(null);

export function I18nProvider({ children }: { children: ReactNode }) {
  const preference = languagePreference.useValue();
  const locales = useLocales();

  const language = preference === 'system' ? systemLanguage(locales) : preference;
  // Screen readers choose their voice by it.
  useEffect(() => setPageLanguage(language), [language]);

  const value = useMemo(
    () => ({ language, preference, setPreference, t: LOOKUPS[language] }),
    [language, preference],
  );
  return <I18nContext.Provider value={value}>{children}</I18nContext.Provider>;
}

export function useT(): I18nValue {
  const value = useContext(I18nContext);
  if (!value) throw new Error('useT must be used within I18nProvider');
  return value;
}

/** The language and its texts for code outside the screens, as chosen at this moment. */
export function appStrings(): Words {
  const language = languageNow();
  return { language, t: LOOKUPS[language] };
}

/** The whole table of the language chosen at this moment. */
export function stringsNow(): StringTable {
  return LANGUAGES[languageNow()].texts;
}

/** Calls the listener after each change by the user; the system's own language may change unannounced. */
export const subscribeAppLanguage = languagePreference.subscribe;
