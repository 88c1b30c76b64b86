// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it } from 'vitest';
import { fake as compass } from '../../../platform/compass.memory';
import { useNudgedHeading } from './useNudgedHeading';

beforeEach(compass.reset);

it('follows half of the phone’s turn, in whole steps and not too far', async () => {
  const { result, unmount } = renderHook(() => useNudgedHeading(90));
  const turnTo = (magneticHeading: number) => {
    act(() => compass.turn({ magneticHeading }));
    return result.current;
  };
  // -1 is no reading, so 350 becomes the start. 351 asks for half a degree, too little to show; 20
  // is 30 degrees on and gives 15; 50 would give 30 but stops at 20.
  expect([-1, 350, 351, 20, 50, 340, 170].map(turnTo)).toEqual([90, 90, 90, 105, 110, 85, 70]);
  // The watch is removed in a promise's callback, so the count is right only after waiting.
  await act(async () => unmount());
  expect(compass.watchers()).toBe(0);
});

it('stands still without a compass', async () => {
  compass.setExists(false);
  const { result, unmount } = renderHook(() => useNudgedHeading(90));
  await act(async () => unmount());
  expect(result.current).toBe(90);
});
