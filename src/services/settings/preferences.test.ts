/*
 * Checks the colour choice, the flags for things that happen once, and the news that developer
 * pages are unlocked, all against in-memory twins of the display and the store.
 */
import { beforeEach, expect, test } from 'vitest';
import { fake as display, getColorScheme } from '../../platform/display.memory';
import { setText, fake as store } from '../../platform/keyValue.memory';
import * as preferences from './preferences';

beforeEach(() => {
  store.reset();
  display.reset();
});

test('the chosen colours hold for the app alone and can be given back to the phone', () => {
  display.setSystemScheme('dark');
  preferences.setAppearance('light');
  expect([getColorScheme(), preferences.loadAppearance()]).toEqual(['light', 'light']);
  preferences.setAppearance('system');
  expect([getColorScheme(), preferences.loadAppearance()]).toEqual(['dark', 'system']);
  // Words are matched exactly, so the capital letter makes this unknown and the fallback is read.
  setText('appearance-preference', 'Dark');
  expect(preferences.loadAppearance()).toBe('system');
});

test('an unreadable store asks no questions and unlocks nothing', () => {
  const flags = () => [
    preferences.isOnboardingDone(),
    preferences.isWakeOffered(),
    preferences.isLocationAlwaysAsked(),
    preferences.isDeveloperUnlocked(),
  ];
  // Only the text "1" counts as set.
  setText('onboarding-done', 'true');
  expect(flags()).toEqual([false, false, false, false]);
  store.failReads(new Error('not open'));
  // When reading throws, each flag answers with its own preset: true for the first two, false for
  // the others.
  expect(flags()).toEqual([true, true, false, false]);
  store.failReads(null);
  preferences.markOnboardingDone();
  expect(flags()).toEqual([true, false, false, false]);
  // Whoever has answered a question can go on, also with a full phone.
  store.failWrites(new Error('full'));
  // The failed write is remembered in memory, and that is asked before the store.
  preferences.markWakeOffered();
  expect(flags()).toEqual([true, true, false, false]);
});

test('screens see at once that the developer pages are unlocked', () => {
  const seen: boolean[] = [];
  const leave = preferences.subscribeDeveloperUnlocked(() => seen.push(preferences.isDeveloperUnlocked()));
  preferences.unlockDeveloper();
  leave();
  // The second unlocking comes after unsubscribing, so the list keeps its single entry.
  preferences.unlockDeveloper();
  expect(seen).toEqual([true]);
});
