import type { PageLanguage } from './pageLanguage';

let current: PageLanguage = 'en';

export const fake = {
  reset() {
    current = 'en';
  },
};

export function pageLanguage(): PageLanguage {
  return current;
}

export function setPageLanguage(language: PageLanguage): void {
  current = language;
}
