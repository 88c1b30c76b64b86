import { beforeEach, expect, test } from 'vitest';
import { fake as device } from '../platform/device.memory';
import { setText, fake as store } from '../platform/keyValue.memory';
import { PREFERENCE_KEY } from './language';
import { appStrings, storePreference, stringsNow, subscribeAppLanguage } from './provider';

beforeEach(() => {
  store.reset();
  device.reset();
});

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

test('only the three exact words count as a stored choice', () => {
  for (const stored of ['EN', 'en-US', '"en"', 'system']) {
    setText(PREFERENCE_KEY, stored);
    expect(appStrings().language).toBe('uk');
  }
  setText(PREFERENCE_KEY, 'en');
  expect(appStrings().t('yes')).toBe('Yes');
});

test('a listener already reads the new language, once for each choice, until it leaves', async () => {
  const heard: string[] = [];
  const listener = () => heard.push(stringsNow().yes);
  const leave = subscribeAppLanguage(listener);
  subscribeAppLanguage(listener);
  await storePreference('en');
  await storePreference('uk');
  leave();
  await storePreference('en');
  expect(heard).toEqual(['Yes', 'Так']);
});

test('a choice that could not be stored is not announced', async () => {
  const heard: string[] = [];
  const leave = subscribeAppLanguage(() => heard.push('changed'));
  store.failWrites(new Error('disk full'));
  await expect(storePreference('en')).rejects.toThrow('disk full');
  expect([heard, appStrings().language]).toEqual([[], 'uk']);
  leave();
});
