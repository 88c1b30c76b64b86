import { beforeEach, expect, test } from 'vitest';
import { fake as device } from '../platform/device.memory';
import { setText, fake as store } from '../platform/keyValue.memory';
import { languagePreference } from './language';
import { appStrings, stringsNow, subscribeAppLanguage } from './provider';

// Without this, a language stored by one test would override the phone's list in the next, because
// a stored choice is consulted first.
beforeEach(() => {
  store.reset();
  device.reset();
});

// No choice is stored here, so the phone's list decides, and its order matters more than the app's
// own: with 'pl', 'en', 'uk' the answer is English because 'en' comes before 'uk'. A null code
// must not end the search, and an empty list falls through to English.
test.each([
  [['de', 'ru'], 'uk'],
  [['pl', 'en', 'uk'], 'en'],
  [[null, 'uk', 'en'], 'uk'],
  [['fr'], 'en'],
  [[], 'en'],
])('a phone set to %o speaks %s', (codes, language) => {
  device.setLanguages(...codes);
  expect(appStrings().language).toBe(language);
});

// Text that isn't exactly one of the accepted words is treated like 'system', so the wrong case, a
// region suffix or JSON quotes all lead back to the phone's language, which is Ukrainian after a
// reset. 'system' itself is a valid word and gives the same answer.
test('only the three exact words count as a stored choice', () => {
  for (const stored of ['EN', 'en-US', '"en"', 'system']) {
    setText('language-preference', stored);
    expect(appStrings().language).toBe('uk');
  }
  // A valid word written the same way does take effect, which shows that the refusals above were
  // not just a store that nobody reads.
  setText('language-preference', 'en');
  expect(appStrings().t('yes')).toBe('Yes');
});

// The new value has to be in place before listeners run. If they ran first, the first entry would
// be the Ukrainian word from before the change instead of 'Yes'. Unsubscribing at the end keeps
// this listener out of later tests.
test('a listener already reads the new language', () => {
  const heard: string[] = [];
  const leave = subscribeAppLanguage(() => heard.push(stringsNow().yes));
  languagePreference.set('en');
  languagePreference.set('uk');
  leave();
  expect(heard).toEqual(['Yes', 'Так']);
});
