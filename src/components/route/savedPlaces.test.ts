// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { places } from '../../providers/places';
import { takeSavedLast, useSaving } from './savedPlaces';

const place = (title: string, lat: number) => ({ id: title, title, detail: null, lat, lon: 30.7 });
const titles = () => places.getSnapshot().saved.map(({ title, kind }) => `${kind} ${title}`);

it('tells which home had to make room, and brings it back', () => {
  places.save(place('Old', 46.4), 'home');
  const { result } = renderHook(() => useSaving(place('New', 46.5)));
  act(() => result.current.save('home'));
  expect([titles(), result.current.change?.replaced, takeSavedLast()]).toEqual([['home New'], 'Old', 'New']);

  act(() => result.current.save('home'));
  expect(result.current.change?.replaced).toBeUndefined();
  act(() => result.current.remove());
  expect([titles(), result.current.change?.kind, takeSavedLast()]).toEqual([[], null, null]);

  act(() => result.current.undo());
  expect([titles(), result.current.change]).toEqual([['home New'], null]);
});
