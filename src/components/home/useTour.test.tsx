// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { fake as texts } from '../../platform/keyValue.memory';
import type { ShownPosition } from '../../services/position/shownPosition';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import { requestTour } from '../guide/lessonProgress';
import { useTour } from './useTour';

afterEach(() => {
  cleanup();
  // The stored answers outlive a screen, so without this one test would decide what the next is
  // offered.
  texts.reset();
});

function openScreen() {
  const told: unknown[] = [];
  // No position at first, so a tour that is asked for has to wait.
  const position = fakeSource<ShownPosition | null>(null);
  provideRuntime(() => ({ position }) as unknown as AppRuntime);
  const input = {
    onStart: () => told.push('start'),
    tidy: (asked: unknown) => told.push(['tidy', asked]),
    openLessons: () => told.push('lessons'),
  };
  const { result } = renderHook(() => useTour(input));
  return { tour: () => result.current, told, position };
}

it('waits for the car when the guide asks for the tour, and leads on to the lessons only from its end', () => {
  const { tour, told, position } = openScreen();
  act(requestTour);
  expect(tour().progress).toBeNull();
  // The hook only looks at whether there is a position, so an empty object will do.
  act(() => position.set({} as ShownPosition));
  expect(tour()).toMatchObject({ isOffered: true, progress: { step: 0, asks: null } });
  // `splice(0)` empties the list as it returns it, so each check sees only the calls since the one
  // before.
  expect(told.splice(0)).toEqual([['tidy', null], 'start']);

  act(() => tour().ask('hold'));
  act(() => tour().noteTried('hold'));
  expect(tour().progress).toMatchObject({ asks: 'hold', tried: new Set(['hold']) });
  // The one entry comes from `ask`; `noteTried` changes the progress alone and tidies nothing
  // away.
  expect(told.splice(0)).toEqual([['tidy', 'hold']]);
  act(() => tour().close(false));
  expect(tour()).toMatchObject({ progress: null, isFinished: false });

  act(requestTour);
  // Each start makes a new set, so what was tried in the broken-off tour doesn't count in this
  // one.
  expect(tour().progress?.tried.size).toBe(0);
  act(() => tour().close(true));
  // Only a close with true looks up again whether the invite to the lessons is due.
  expect(tour()).toMatchObject({ isFinished: true, isLessonsInviteDue: true });
  act(() => tour().answerLessonsInvite(true));
  expect([tour().isLessonsInviteDue, told.at(-1)]).toEqual([false, 'lessons']);
});

it('invites to the tour once', () => {
  const { tour } = openScreen();
  expect(tour().isOffered).toBe(false);
  act(() => tour().answerInvite(false));
  // A no counts as offered as well; it just starts no tour.
  expect(tour()).toMatchObject({ isOffered: true, progress: null });
  cleanup();
  // The second screen begins with fresh state, so it can know of the offer only from what
  // `answerInvite` stored.
  expect(openScreen().tour().isOffered).toBe(true);
});
