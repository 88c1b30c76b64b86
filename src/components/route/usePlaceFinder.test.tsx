// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { demoSearch } from '../../../maps/demo';
import { I18nProvider } from '../../i18n/provider';
import { memorySource } from '../../nav/mapmatch/graph/byteSource';
import { SearchIndex } from '../../nav/search/searchIndex';
import { fake as clock } from '../../platform/clock.memory';
import { observable } from '../../platform/observable';
import type { Searchable } from './placeSearch';
import { usePlaceFinder } from './usePlaceFinder';

const file = demoSearch();
const openIndex = () => new SearchIndex(memorySource(file));
const near = () => null;
const CITY = { id: 'kyiv', title: 'Київ', detail: null, lat: 50.45, lon: 30.52 };
const POINT = { ...CITY, id: 'point', title: 'Selected location' };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
  clock.reset();
});

function openFinder() {
  const typed = observable('');
  const regionOf = (index: SearchIndex | null): Searchable => ({
    index,
    cities: [CITY],
    pointAt: text => (text === '46.45, 30.75' ? POINT : null),
  });
  const index = openIndex();
  let draws = 0;
  const hook = renderHook(
    region => {
      draws++;
      return usePlaceFinder(typed, region, near);
    },
    { initialProps: regionOf(index), wrapper: I18nProvider },
  );
  return {
    index,
    type: (text: string) => act(() => typed.set(text)),
    wait: (ms: number) => act(() => vi.advanceTimersByTime(ms)),
    search: (index: SearchIndex | null) => hook.rerender(regionOf(index)),
    /** The first place; "none" when there is none, "?" while it isn't known. */
    shown: () => {
      const { places } = hook.result.current;
      return places ? (places[0]?.title ?? 'none') : '?';
    },
    draws: () => draws,
  };
}

it('keeps what was found while the driver types on, and misses nothing before it has looked', () => {
  const { type, wait, shown, draws } = openFinder();
  type('Генуез');
  wait(119);
  expect(shown()).toBe('?');
  wait(1);
  expect(shown()).toBe('Генуезька вулиця');
  const drawn = draws();
  type('Генуезкк');
  type('Фффффф');
  expect(shown()).toBe('Генуезька вулиця');
  expect(draws()).toBe(drawn);
  wait(120);
  expect(shown()).toBe('none');
  type('Ффффффф');
  expect(shown()).toBe('?');
});

it('drops it at once for coordinates, which are a place by themselves, and for another region', () => {
  const { type, wait, search, shown } = openFinder();
  type('Генуез');
  wait(120);
  type('46.45, 30.75');
  expect(shown()).toBe(POINT.title);
  type('Генуез');
  expect(shown()).toBe('?');
  wait(120);
  search(openIndex());
  expect(shown()).toBe('?');
  wait(120);
  expect(shown()).toBe('Генуезька вулиця');
  type('Київ');
  search(null);
  wait(500);
  expect(shown()).toBe(CITY.title);
});

it('lets the next letter in between the steps of a long search, which is then given up', () => {
  const { index, type, wait, shown } = openFinder();
  const steps: string[] = [];
  vi.spyOn(index, 'searchInSteps').mockImplementation(function* (text) {
    for (let step = 1; step <= 3; step++) {
      steps.push(`${text} ${step}`);
      clock.advanceUs(20_000);
      yield;
    }
    return [];
  });
  type('Ген');
  wait(120);
  type('Гену');
  expect(steps).toEqual(['Ген 1']);
  wait(200);
  expect(steps).toEqual(['Ген 1', 'Гену 1', 'Гену 2', 'Гену 3']);
  expect(shown()).toBe('none');
});

it('takes a damaged file for an empty one', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { index, type, wait, shown } = openFinder();
  vi.spyOn(index, 'searchInSteps').mockImplementation(() => {
    throw new Error('short read');
  });
  type('Генуез');
  wait(120);
  expect(shown()).toBe('none');
  expect(warn).toHaveBeenCalledWith('search: short read');
});
