// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { fake as screens } from '../../platform/screens.memory';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { useFirmwareNotice } from './useFirmwareNotice';

test('the updater of an adapter is shown once, while it is connected and the car stands', () => {
  const adapter = { deviceId: 'A', name: 'OBDLink CX' };
  const link = fakeSource({ adapter, activeDeviceId: null, lastSpeed: { speedMps: 9 } } as LinkSnapshot);
  provideRuntime(() => ({ link }) as unknown as AppRuntime);
  const change = (next: object) => {
    act(() => link.set({ ...link.getSnapshot(), ...next }));
    return screens.calls.splice(0);
  };
  renderHook(useFirmwareNotice);
  expect(change({ lastSpeed: null })).toEqual([]);
  expect(change({ activeDeviceId: 'A', engine: 'engine-running' })).toEqual([]);
  expect(change({ lastSpeed: { speedMps: 9 } })).toEqual([]);
  const shown = ['push', '/adapter-firmware', { updater: 'obdlink', adapter: 'OBDLink CX' }];
  expect(change({ lastSpeed: { speedMps: 1 } })).toEqual([shown]);
  expect(change({ adapter: { ...adapter } })).toEqual([]);
});
