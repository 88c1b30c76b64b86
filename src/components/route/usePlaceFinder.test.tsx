// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { demoSearch } from '../../../maps/demo';
import { I18nProvider } from '../../i18n/provider';
import { memorySource } from '../../nav/mapmatch/graph/byteSource';
import { SearchIndex } from '../../nav/search/searchIndex';
import { usePlaceFinder } from './usePlaceFinder';

const file = demoSearch();
const openIndex = () => new SearchIndex(memorySource(file));
const near = () => null;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function openFinder() {
  const index = openIndex();
  const hook = renderHook(
    ({ index, query }: { index: SearchIndex; query: string }) => usePlaceFinder(index, query, near),
    { initialProps: { index, query: '' }, wrapper: I18nProvider },
  );
  const shown = () => {
    const { places, settled } = hook.result.current;
    return [places[0]?.title ?? null, settled];
  };
  return {
    index,
    type: (query: string, inIndex = index) => hook.rerender({ index: inIndex, query }),
    wait: (ms: number) => act(() => vi.advanceTimersByTime(ms)),
    shown,
  };
}

it('keeps what was found while the driver types on, and misses nothing before it has looked', () => {
  const { type, wait, shown } = openFinder();
  type('Генуез');
  wait(119);
  expect(shown()).toEqual([null, false]);
  wait(1);
  expect(shown()).toEqual(['Генуезька вулиця', true]);
  type('Генуезкк');
  type('Фффффф');
  expect(shown()).toEqual(['Генуезька вулиця', false]);
  wait(120);
  expect(shown()).toEqual([null, true]);
});

it('drops it at once for an empty field or another region, also while a search waits', () => {
  const { type, wait, shown } = openFinder();
  type('Генуез');
  wait(120);
  type('Генуез', openIndex());
  expect(shown()).toEqual([null, false]);
  type(' ');
  wait(500);
  expect(shown()[0]).toBeNull();
});

it('takes a damaged file for an empty one', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { index, type, wait, shown } = openFinder();
  vi.spyOn(index, 'search').mockImplementation(() => {
    throw new Error('short read');
  });
  type('Генуез');
  wait(120);
  expect(shown()).toEqual([null, true]);
  expect(warn).toHaveBeenCalledWith('search: short read');
});
