// @vitest-environment happy-dom
import { act, cleanup } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fake as permissions } from '../../platform/permissions.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { seeCarDriving } from '../../services/runtime/testing/emulatedDevice';
import { newDrawingPhone, openScreen, pass } from '../testing/drawnScreen';
import { type HomeControls, useHome } from './useHome';

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it.each([
  ['leaves the map to a placing while nobody knows the speed', true, 'free'],
  ['takes it back when the car is known to drive', false, 'follow-heading'],
])('%s', async (_, isJammed, mode) => {
  permissions.set('location', 'granted');
  let home!: HomeControls;
  await openScreen(() => {
    home = useHome().home;
    return null;
  });
  // Shared by all calls of `drive`, so each stretch goes on from the second where the last one
  // ended.
  let second = 0;
  const drive = async (seconds: number, isSeen: boolean) => {
    for (const end = second + seconds; second < end; second++) {
      if (isSeen) act(() => seeCarDriving(second));
      await pass(1000);
    }
  };
  act(() => getRuntime().routes.start({ lat: 46.5, lon: 30.75 }));
  await drive(20, true);
  // In the jammed row these 20 seconds pass with no driving seen, so the rows differ in what is
  // known of the speed when the placing begins.
  await drive(20, !isJammed);
  expect(home.camera.cameraMode).toBe('follow-heading');
  act(() => home.placing.start());
  await drive(15, !isJammed);
  // `start` has set the camera free; 15 seconds later it has been taken back only where the car
  // was seen driving.
  expect(home.camera.cameraMode).toBe(mode);

  act(() => home.placing.stop());
  // `stop` asks for plain 'follow', so the heading mode expected next has to come from the
  // camera's own change, in the jammed row too.
  await drive(3, !isJammed);
  expect(home.camera.cameraMode).toBe('follow-heading');
});
