// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { useEffect } from 'react';
import { afterEach, expect, it } from 'vitest';
import { fakeSource } from '../services/testing/fakeSource';
import { sameBy, useNews } from './runtime';

afterEach(cleanup);

it('tells a component only what differs from what it shows', () => {
  const source = fakeSource<{ name: string } | null>({ name: 'home' });
  const drawn: (string | undefined)[] = [];
  renderHook(() => {
    const place = useNews(source, sameName);
    useEffect(() => {
      drawn.push(place?.name);
    }, [place]);
  });
  const publish = (...names: (string | null)[]) =>
    act(() => {
      for (const name of names) source.set(name === null ? null : { name });
    });
  publish('home');
  publish('work');
  // One route ends where the next begins.
  publish(null, 'work');
  publish(null);
  expect(drawn).toEqual(['home', 'work', undefined]);
});

const sameName = sameBy((place: { name: string } | null) => [place?.name]);
