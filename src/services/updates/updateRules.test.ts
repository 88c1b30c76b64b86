import { expect, test } from 'vitest';
import type { LatestBuild } from './appBuild';
import {
  AUTO_MAP_BYTES,
  badges,
  type MapUpdate,
  mapAction,
  nativeUpdate,
  nextPrompt,
  type ReloadFacts,
  reloadBlocker,
  type UpdateFound,
  updateNotice,
} from './updateRules';

const BUILD = { build: 120, runtime: '2' } as LatestBuild;
const MAP = { region: 'odesa', release: 'abcd', bytes: AUTO_MAP_BYTES } as MapUpdate;
const FOUND: UpdateFound = { native: BUILD, js: null, map: MAP, mapAction: 'prompt', testFlight: false };

test.each([
  [{ build: 118, runtime: '1', release: true }, BUILD],
  [{ build: 118, runtime: '2', release: true }, null],
  [{ build: 120, runtime: '1', release: true }, null],
  [{ build: null, runtime: '1', release: true }, null],
  [{ build: 118, runtime: '1', release: false }, null],
])('for %o the newest build is %o', (own, update) => {
  expect(nativeUpdate(BUILD, own)).toBe(update);
});

test.each([
  [MAP, true, null, 'auto'],
  [{ ...MAP, bytes: AUTO_MAP_BYTES + 1 }, true, null, 'prompt'],
  [MAP, false, null, 'dot'],
  [MAP, true, 'abcd', 'none'],
  [null, true, null, 'none'],
] as const)('%o, unmetered %s, skipped %s: %s', (map, unmetered, skipped, action) => {
  expect(mapAction(map, unmetered, skipped)).toBe(action);
});

test('prompts come one after the other, and "later" holds for its time', () => {
  const moment = { busy: false, now: 1000, snoozed: {}, shown: new Set<string>() };
  const native = { kind: 'native', key: 'native:120' };
  const map = { kind: 'map', key: 'map:odesa:abcd' };
  expect(nextPrompt(FOUND, moment)).toEqual(native);
  expect(nextPrompt(FOUND, { ...moment, shown: new Set([native.key]) })).toEqual(map);
  expect(nextPrompt(FOUND, { ...moment, snoozed: { [native.key]: 1001 } })).toEqual(map);
  expect(nextPrompt(FOUND, { ...moment, snoozed: { [native.key]: 1000 } })).toEqual(native);
  expect(nextPrompt(FOUND, { ...moment, snoozed: { [native.key]: 1e12 } })).toEqual(native);
  expect(nextPrompt(FOUND, { ...moment, busy: true })).toBeNull();
  expect(nextPrompt({ ...FOUND, native: null, mapAction: 'auto' }, moment)).toBeNull();
});

test('a map that comes by itself needs no dot', () => {
  expect(badges({ ...FOUND, native: null, mapAction: 'auto' })).toEqual({
    app: false,
    maps: false,
    any: false,
  });
  expect(badges({ ...FOUND, native: null, mapAction: 'dot' })).toEqual({ app: false, maps: true, any: true });
});

test.each([
  [BUILD, 120, { show: null, cancel: false }],
  [BUILD, 119, { show: 120, cancel: false }],
  [null, 119, { show: null, cancel: true }],
  [null, null, { show: null, cancel: false }],
])('build %o, noticed %s: %o', (native, noticed, notice) => {
  expect(updateNotice(native, noticed)).toEqual(notice);
});

test.each<[Partial<ReloadFacts>, string | null]>([
  [{}, null],
  [{ link: 'error' }, null],
  [{ speedMps: 2 }, null],
  [{ jsPending: false }, 'no update'],
  [{ recorder: 'recording' }, 'trip recording'],
  [{ recorder: 'recording', backgroundSinceMs: 6000 }, 'in front'],
  [{ backgroundSinceMs: null }, 'in front'],
  [{ route: true }, 'route'],
  [{ carScreen: true }, 'car screen'],
  [{ link: 'standby' }, 'adapter standby'],
  [{ isHeldForUpdater: true }, 'adapter updater'],
  [{ speedMps: 2.1 }, 'moving'],
  [{ downloading: true }, 'download'],
])('%o holds the restart back: %s', (facts, blocker) => {
  const quiet: ReloadFacts = {
    jsPending: true,
    backgroundSinceMs: 4000,
    now: 10_000,
    recorder: 'idle',
    link: 'idle',
    route: false,
    carScreen: false,
    isHeldForUpdater: false,
    speedMps: 0,
    downloading: false,
  };
  expect(reloadBlocker({ ...quiet, ...facts })).toBe(blocker);
});
