import { remember } from './remember';

export type PageLanguage = 'uk' | 'en';

/** For the few sentences that the layer itself shows, also before the app's own texts are there. */
export function pageLanguage(): PageLanguage {
  return document.documentElement.lang === 'uk' ? 'uk' : 'en';
}

/** Tells the browser, screen readers and this layer in which language the app speaks. */
export function setPageLanguage(language: PageLanguage): void {
  document.documentElement.lang = language;
  remember('language', language);
}
