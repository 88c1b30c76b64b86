// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { LatestBuild } from './appBuild';
import { setFound, setUpdateCenter, useUpdateBadges } from './updateState';

// The hook compares the flags that badges() derives, not the whole state: checking changes neither
// flag, the native build turns app on, and the script update leaves it on. That makes one draw
// after the mount.
test('a menu draws again only when a dot comes or goes', () => {
  let drawn = 0;
  const { result } = renderHook(() => {
    drawn++;
    return useUpdateBadges();
  });
  act(() => setUpdateCenter({ checking: true }));
  expect([drawn, result.current.any]).toEqual([1, false]);
  act(() => setFound({ native: {} as LatestBuild }));
  act(() => setFound({ js: 'next' }));
  expect([drawn, result.current]).toEqual([2, { app: true, maps: false, any: true }]);
});
