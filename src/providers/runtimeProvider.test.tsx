// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake as app } from '../platform/appState.memory';
import { fake as bluetooth } from '../platform/modules/vehicleLink.memory';
import { location, fake as permissions } from '../platform/permissions.memory';
import { getRuntime } from '../services/runtime/appRuntime';
import { autoConnect } from '../services/runtime/autoConnect';
import { newPhone, plugInKnownAdapter, seeCarDriving } from '../services/runtime/testing/emulatedDevice';
import { PositionProvider, usePosition, usePositionPermission } from './position';
import { useVehicleLinkValue } from './runtime';
import { RuntimeProvider } from './runtimeProvider';

beforeEach(() => {
  vi.useFakeTimers();
  newPhone();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

function openApp(Screen: () => null = () => null) {
  return render(
    <PositionProvider>
      <RuntimeProvider>
        <Screen />
      </RuntimeProvider>
    </PositionProvider>,
  );
}

test('the remembered adapter connects at the start, on return to the front and when Bluetooth comes on', async () => {
  plugInKnownAdapter();
  const drawn: string[] = [];
  openApp(() => {
    drawn.push(useVehicleLinkValue(({ link }) => link));
    return null;
  });
  const { link } = getRuntime();
  const reach = async (state: string) => {
    await pass(20_000);
    expect(link.getSnapshot().link).toBe(state);
  };
  /** A poll in progress still ends. */
  const disconnect = () => Promise.all([link.disconnect(), pass(1000)]);
  await reach('polling');
  // Polls change the link's snapshot several times a second.
  expect(drawn).toEqual([...new Set(drawn)]);

  await disconnect();
  app.set('background');
  await reach('idle');
  app.set('active');
  await reach('polling');

  await disconnect();
  bluetooth.emit('onBluetoothState', { state: 'poweredOn' });
  // Whoever else asks meanwhile joins the attempt.
  expect(autoConnect()).toBe(autoConnect());
  await reach('polling');
});

test('Bluetooth is left alone until the driver has allowed it', async () => {
  plugInKnownAdapter();
  bluetooth.state = 'notDetermined';
  openApp();
  await pass(20_000);
  expect(bluetooth.calls).toEqual([]);
});

test('the position is followed in front, and no late answer starts it in the background', async () => {
  let ask = async () => {};
  const { unmount } = openApp(() => {
    const { permission, requestPermission } = usePositionPermission();
    ask = async () => void (await requestPermission());
    usePosition();
    seen = permission?.status;
    return null;
  });
  const { sensors } = getRuntime();
  const isFollowed = () => sensors.getSnapshot().gnssRunning;
  await pass(0);
  expect([seen, isFollowed()]).toEqual(['undetermined', false]);

  permissions.setReply('location', 'granted');
  await act(ask);
  await pass(0);
  expect([seen, isFollowed()]).toEqual(['granted', true]);
  app.set('inactive');
  await pass(0);
  expect(isFollowed()).toBe(true);
  app.set('background');
  await pass(0);
  expect(isFollowed()).toBe(false);

  let answer = () => {};
  const granted = await location.get();
  const get = vi.spyOn(location, 'get');
  get.mockReturnValueOnce(
    new Promise(resolve => {
      answer = () => resolve(granted);
    }),
  );
  app.set('active');
  app.set('background');
  answer();
  await pass(0);
  expect(isFollowed()).toBe(false);
  get.mockRestore();

  permissions.set('location', 'denied');
  app.set('active');
  await pass(0);
  expect([seen, isFollowed()]).toEqual(['denied', false]);
  permissions.set('location', 'granted');
  await pass(0);
  expect(isFollowed()).toBe(true);
  unmount();
  await pass(0);
  expect(isFollowed()).toBe(false);
});

test('the dot ages when the location was withdrawn while the app was in the background', async () => {
  permissions.set('location', 'granted');
  openApp();
  for (let second = 0; second < 20; second++) {
    await pass(1000);
    seeCarDriving(second);
  }
  const dot = getRuntime().position.getSnapshot;
  expect(dot()).toMatchObject({ speedMps: 10, accuracyM: 6 });
  app.set('background');
  permissions.set('location', 'denied');
  await pass(30_000);
  app.set('active');
  await pass(1000);
  expect(dot()).toMatchObject({ trust: 'NO_FIX' });
  expect(dot()).not.toHaveProperty('speedMps');
  const { accuracyM } = dot()!;
  await pass(10_000);
  expect(dot()!.accuracyM).toBeGreaterThan(accuracyM + 50);
});

let seen: string | undefined;
