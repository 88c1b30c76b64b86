// @vitest-environment happy-dom

import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { rad } from '../../../nav/geo/angle';
import { fake as compass } from '../../../platform/compass.memory';
import { Emitter } from '../../../platform/emitter';
import { fake as phone } from '../../../platform/modules/sensorCapture.memory';
import type { ShownPosition } from '../../../services/position/shownPosition';
import { type AppRuntime, provideRuntime } from '../../../services/runtime/appRuntime';
import { fakeSource } from '../../../services/testing/fakeSource';
import type { ImuBatch, Vector3 } from '../../../vehicle/sensors/sensorRecords';
import { useCompassHeading } from './compassHeading';
import { useMoving } from './headingUp';
import { useMapTurn } from './mapTurn';

afterEach(() => {
  cleanup();
  phone.reset();
});

const UPRIGHT: Vector3 = [0, -9.81, 0];
const ON_ITS_SIDE: Vector3 = [-9.81, 0, 0];

function turnPicture(degrees: number): void {
  phone.rotation = degrees;
  act(() => phone.emit('onDisplayRotation', { degrees }));
}

it('turns the map with the phone, but not where the picture turns itself', () => {
  const imu = new Emitter<[ImuBatch]>();
  provideRuntime(() => ({ sensors: { imu } }) as unknown as AppRuntime);
  const { result } = renderHook(() => useMapTurn(true));
  let seconds = 0;
  const hold = (gravity: Vector3) => {
    const startUs = 1e6 * seconds++;
    const motion = Array.from({ length: 100 }, (_, i) => ({ gravity, timestampUs: startUs + 10_000 * i }));
    act(() => imu.emit({ motion } as ImuBatch));
    return result.current;
  };
  expect([hold(UPRIGHT), hold(ON_ITS_SIDE)]).toEqual([0, 90]);
  turnPicture(90);
  expect([result.current, hold(ON_ITS_SIDE)]).toEqual([0, 0]);
  turnPicture(0);
  expect([result.current, hold(UPRIGHT)]).toEqual([0, 0]);
});

it('takes a car whose speed is lost on the way for driving on, and no other', () => {
  const position = fakeSource<Pick<ShownPosition, 'source' | 'speedMps' | 'satelliteFix'> | null>(null);
  provideRuntime(() => ({ position }) as unknown as AppRuntime);
  const { result } = renderHook(useMoving);
  const satelliteFix = { lat: 46, lon: 30, accuracyM: 5, timestamp: 0 };
  const at = (speedMps?: number) => {
    act(() => position.set({ source: 'gnss', speedMps, satelliteFix }));
    return result.current;
  };
  expect([at(), at(14), at(), at(0), at()]).toEqual([false, true, true, false, false]);
});

it('shows the compass by the upper edge of the picture, and only as long as it is wanted', async () => {
  const { result, rerender } = renderHook(useCompassHeading, { initialProps: true });
  act(() => compass.turn({ magneticHeading: 10, accuracy: 3 }));
  turnPicture(90);
  expect(result.current?.headingRad).toBeCloseTo(rad(100));
  rerender(false);
  await act(async () => {});
  expect([result.current, compass.watchers()]).toEqual([null, 0]);
});
