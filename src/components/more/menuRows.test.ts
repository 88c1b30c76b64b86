/*
 * Pins the texts, tones and badges of the menu rows against the real English strings. The checks
 * start from one quiet set of facts, override a few of them and compare the rows, flattened in
 * menu order.
 */
import { expect, it } from 'vitest';
import { en } from '../../i18n/strings';
import { type MenuFacts, menuRows } from './menuRows';

const QUIET = {
  lessonsDone: new Set(),
  activeMap: null,
  mapDownload: null,
  badges: { app: false, maps: false },
  found: { native: null, js: null },
  checkError: null,
  share: { state: 'off', enabled: false },
  language: 'uk',
  isDark: true,
  recorder: {
    state: 'idle',
    trips: [
      { id: 'a', bytes: 512 },
      { id: 'b', bytes: 1024 },
    ],
    current: null,
  },
  hasDeveloperTools: false,
} as unknown as MenuFacts;

/**
 * Joins state, tone and badge with bars and strips the bars left at the end, so a row with neither
 * tone nor badge is its bare text: "Off||" becomes "Off".
 */
const told = (facts: object) =>
  menuRows({ ...QUIET, ...facts }, key => en[key])
    .flat()
    .map(({ state, tone = '', badge }) => [state, tone, badge ? '!' : ''].join('|').replace(/\|+$/, ''));

it('tells how things stand on every page', () => {
  expect(told({})).toEqual([
    'Start here before your first drive|accent',
    'Not downloaded',
    'Up to date',
    'Off',
    'Українська · Dark',
    'Logs: 2 · 1.5 KB',
  ]);
  // The unknown lesson id does not count, and a native update outranks both the other one and the
  // failed check.
  expect(
    told({
      lessonsDone: new Set(['car', 'a lesson of another build']),
      activeMap: 'odesa',
      badges: { app: true, maps: true },
      found: { native: {}, js: 'x' },
      checkError: 'HTTP 500',
      share: { state: 'holding', enabled: true },
      recorder: { ...QUIET.recorder, state: 'recording' },
      hasDeveloperTools: true,
    }),
  ).toEqual([
    'Map tour and lessons · 1 of 8 done',
    'Update available|bad|!',
    'Update available|bad|!',
    'On · shares during trips|ok',
    'Українська · Dark',
    'Recording|bad',
    'Test switches, ELM terminal',
  ]);
  // A waiting download outranks the map already there.
  expect(told({ activeMap: 'odesa', mapDownload: { phase: 'waiting' } })[1]).toBe(en.mapUpdateWaiting);
  expect(told({ checkError: 'HTTP 500' })[2]).toBe("Couldn't check");
  // An unavailable share reads as off although it is enabled.
  expect(told({ share: { state: 'unavailable', enabled: true }, activeMap: 'odesa' }).slice(1, 4)).toEqual([
    'Ready offline|ok',
    'Up to date',
    'Off',
  ]);
});
