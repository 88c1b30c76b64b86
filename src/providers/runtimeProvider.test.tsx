// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Elm327Emulator } from '../devtools/emulator/adapter';
import { fake as app } from '../platform/appState.memory';
import { fake as bluetooth } from '../platform/modules/vehicleLink.memory';
import { location, fake as permissions } from '../platform/permissions.memory';
import { getRuntime, provideRuntime } from '../services/runtime/appRuntime';
import { autoConnect } from '../services/runtime/autoConnect';
import { buildRuntime } from '../services/runtime/buildRuntime';
import { createClock } from '../vehicle/clock';
import { PositionProvider } from './position';
import { RuntimeProvider } from './runtimeProvider';

beforeEach(() => {
  vi.useFakeTimers();
  app.reset();
  bluetooth.reset();
  permissions.reset();
  provideRuntime(buildRuntime);
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

/** Opens the app's screens, as a new process does. */
function openApp() {
  return render(
    <PositionProvider>
      <RuntimeProvider>{null}</RuntimeProvider>
    </PositionProvider>,
  );
}

function plugIn() {
  const adapter = new Elm327Emulator(createClock(() => performance.now() * 1000));
  adapter.setVehicle({ ignition: true, rpm: 1800, speedKph: 50 });
  bluetooth.onConnect = async () => {
    await adapter.connect();
    return { gattDump: [], deviceInfo: {}, protocol: null };
  };
  bluetooth.onTransact = (command, timeoutMs) => adapter.exchange(command, timeoutMs);
}

const linkState = () => getRuntime().link.getSnapshot().link;

test('the remembered adapter connects at the start, on return to the front and when Bluetooth comes on', async () => {
  plugIn();
  const { link } = getRuntime();
  link.startDiscovery();
  const device = { id: 'ble:OBDII', name: 'OBDII', serviceUuids: ['FFF0'], seenUs: 0 };
  bluetooth.emit('onScanBatch', { devices: [device] });
  void link.connect(device.id);
  await pass(20_000);
  console.log(link.getSnapshot().error, bluetooth.calls.slice(0, 9));
  expect(linkState()).toBe('polling');
  await link.disconnect();

  provideRuntime(buildRuntime);
  openApp();
  await pass(20_000);
  expect(linkState()).toBe('polling');

  await getRuntime().link.disconnect();
  app.set('background');
  await pass(20_000);
  expect(linkState()).toBe('idle');
  app.set('active');
  await pass(20_000);
  expect(linkState()).toBe('polling');

  await getRuntime().link.disconnect();
  bluetooth.emit('onBluetoothState', { state: 'poweredOn' });
  // Whoever else asks meanwhile joins the attempt.
  expect(autoConnect()).toBe(autoConnect());
  await pass(20_000);
  expect(linkState()).toBe('polling');
});
