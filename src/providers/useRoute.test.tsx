// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { type AppRuntime, provideRuntime } from '../services/runtime/appRuntime';
import { fakeSource } from '../services/testing/fakeSource';
import { useHeldRoute, useRoute } from './useRoute';

const HOME = { lat: 46.48, lon: 30.72, name: 'Home' };

test('without an adapter a destination waits until the driver promises to follow the route', () => {
  const told: string[] = [];
  const settings = fakeSource({ phoneOnly: true });
  const link = fakeSource({ link: 'connecting', protocolSearch: false });
  const routes = {
    ...fakeSource(null),
    start: ({ name }: typeof HOME) => told.push(`start ${name}`),
    stop: () => told.push('stop'),
  };
  const recorder = { note: (text: string) => told.push(text) };
  provideRuntime(() => {
    const { getSnapshot: getDevSettings, subscribe: subscribeDevSettings } = settings;
    return { link, routes, recorder, getDevSettings, subscribeDevSettings } as unknown as AppRuntime;
  });
  const { result } = renderHook(() => ({ ...useRoute(), held: useHeldRoute() }));
  const tell = (action: () => void) => {
    act(action);
    return told.splice(0);
  };

  expect(tell(() => result.current.startRoute(HOME))).toEqual(['stop']);
  expect(result.current.held.destination).toEqual(HOME);
  expect(tell(result.current.held.confirm)).toEqual([
    'route without an adapter: the driver will follow it',
    'start Home',
  ]);
  expect(tell(result.current.held.confirm)).toEqual([]);

  act(() => result.current.startRoute(HOME));
  act(result.current.stopRoute);
  expect(result.current.held.destination).toBeNull();
  act(() => link.set({ link: 'standby', protocolSearch: false }));
  told.length = 0;
  expect(tell(() => result.current.startRoute(HOME))).toEqual(['start Home']);
});
