import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useLocales } from '../platform/device';
import type { Unsubscribe } from '../platform/errors';
import { getTextAsync, setTextAsync } from '../platform/keyValue';
import { setPageLanguage } from '../platform/language';
import {
  type Language,
  type LanguagePreference,
  languageNow,
  PREFERENCE_KEY,
  preferenceFrom,
  systemLanguage,
} from './language';
import { en, type StringTable, type TextKey, uk } from './strings';

export type Translate = (key: TextKey) => string;

export interface I18nValue {
  language: Language;
  preference: LanguagePreference;
  /** Switches the screens at once; resolves when the choice is stored and announced. */
  setPreference(preference: LanguagePreference): Promise<void>;
  t: Translate;
}

const TABLES: Record<Language, StringTable> = { uk, en };

// One function per table for good, so that screens draw again only when the language changes.
const LOOKUPS: Record<Language, Translate> = { uk: key => uk[key], en: key => en[key] };

const I18nContext = createContext<I18nValue | null>(null);

export function I18nProvider({ children }: { children: ReactNode }) {
  const [preference, showPreference] = useState<LanguagePreference>('system');
  const chosen = useRef(false);
  const locales = useLocales();

  useEffect(() => {
    let mounted = true;
    const show = (stored: string | null) => {
      // A choice made in the meantime is newer than what was read.
      if (mounted && !chosen.current) showPreference(preferenceFrom(stored));
    };
    // What cannot be read leaves the screens in the system's language.
    getTextAsync(PREFERENCE_KEY).then(show, () => {});
    return () => {
      mounted = false;
    };
  }, []);

  const setPreference = useCallback(async (next: LanguagePreference) => {
    chosen.current = true;
    showPreference(next);
    await storePreference(next);
  }, []);

  const language = preference === 'system' ? systemLanguage(locales) : preference;
  // Screen readers choose their voice by it.
  useEffect(() => setPageLanguage(language), [language]);

  const value = useMemo(
    () => ({ language, preference, setPreference, t: LOOKUPS[language] }),
    [language, preference, setPreference],
  );
  return <I18nContext.Provider value={value}>{children}</I18nContext.Provider>;
}

export function useT(): I18nValue {
  const value = useContext(I18nContext);
  if (!value) throw new Error('useT must be used within I18nProvider');
  return value;
}

/** The language and its texts for code outside the screens, as stored at this moment. */
export function appStrings(): { language: Language; t: Translate } {
  const language = languageNow();
  return { language, t: LOOKUPS[language] };
}

/** The whole table of the language stored at this moment. */
export function stringsNow(): StringTable {
  return TABLES[languageNow()];
}

const languageListeners = new Set<() => void>();

/** Calls the listener after each choice of the user; the system's own language may change unannounced. */
export function subscribeAppLanguage(listener: () => void): Unsubscribe {
  languageListeners.add(listener);
  return () => {
    languageListeners.delete(listener);
  };
}

/** Stores the choice before it is announced: listeners read the new language from the store. */
export async function storePreference(preference: LanguagePreference): Promise<void> {
  await setTextAsync(PREFERENCE_KEY, preference);
  for (const listener of [...languageListeners]) listener();
}
