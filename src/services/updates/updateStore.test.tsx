// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { LatestBuild } from './appBuild';
import { UpdateStore } from './updateStore';

test('a menu draws again only when a dot comes or goes', () => {
  const store = new UpdateStore();
  let drawn = 0;
  const { result } = renderHook(() => {
    drawn++;
    return store.useUpdateBadges();
  });
  act(() => store.show({ checking: true }));
  expect([drawn, result.current.any]).toEqual([1, false]);
  act(() => store.showFound({ native: {} as LatestBuild }));
  // The flag app is already true here, so show() finds both flags equal to those in dots and
  // doesn't set it. The count stays at 2: the mount and the native build.
  act(() => store.showFound({ js: 'next' }));
  expect([drawn, result.current]).toEqual([2, { app: true, maps: false, any: true }]);
});
