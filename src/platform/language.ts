export type PageLanguage = 'uk' | 'en';

/** For the few sentences that the layer itself shows, also before the app's own texts are there. */
export function pageLanguage(): PageLanguage {
  const language = document.documentElement.lang || navigator.language;
  return language.startsWith('uk') ? 'uk' : 'en';
}

/** Tells the browser, screen readers and this layer in which language the app speaks. */
export function setPageLanguage(language: PageLanguage): void {
  document.documentElement.lang = language;
}
