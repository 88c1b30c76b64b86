import { remember } from './remember';

const PAGE_LANGUAGES = ['en', 'uk'] as const;

export type PageLanguage = (typeof PAGE_LANGUAGES)[number];

/** For the few sentences that the layer itself shows, also before the app's own texts are there. */
export function pageLanguage(): PageLanguage {
  return PAGE_LANGUAGES.find(language => language === document.documentElement.lang) ?? 'en';
}

/** Tells the browser, screen readers and this layer in which language the app speaks. */
export function setPageLanguage(language: PageLanguage): void {
  document.documentElement.lang = language;
  remember('language', language);
}
