import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake } from '../../platform/modules/vehicleLink.memory';
import { NativeDiscovery, type ScannedDevice } from './discovery';

beforeEach(() => {
  vi.useFakeTimers();
  fake.reset();
});
afterEach(() => vi.useRealTimers());

test('offers emulators, accessories and what the scan finds, for a minute', async () => {
  fake.accessories = [{ id: 'mfi:1:com.obdlink', name: 'OBDLink MX+' }];
  const found: string[] = [];
  const onDevices = (devices: ScannedDevice[]) => {
    found.push(devices.map(({ id, transport, name }) => `${id} ${transport} ${name}`).join(', '));
  };
  const onEnd = vi.fn();
  const discovery = new NativeDiscovery(() => true);
  discovery.start(onDevices, onEnd);
  await vi.advanceTimersByTimeAsync(0);
  fake.emit('onScanBatch', { devices: [{ id: 'ble:7', serviceUuids: ['FFF0'], seenUs: 5 }] });
  fake.emit('onMfiChange', { accessories: [] });
  expect(found[0]).toMatch(/^emulator:genuine emulator .*emulator:clone .*emulator:stn .*emulator:vlinker/);
  expect(found.slice(1)).toEqual(['mfi:1:com.obdlink mfi OBDLink MX+', 'ble:7 ble null', '']);
  expect(fake.calls.at(-1)).toMatch(/^startScan FFF0 FFE0 18F0 .* BEEF$/);

  await vi.advanceTimersByTimeAsync(60_000);
  expect(onEnd).toHaveBeenCalledOnce();
  expect([fake.calls.at(-1), fake.listeners('onScanBatch')]).toEqual(['stopScan', 0]);
});

test('a search stopped before Bluetooth was ready never scans', async () => {
  let ready = () => {};
  fake.onInitialize = () => new Promise(resolve => (ready = resolve));
  const discovery = new NativeDiscovery(() => false);
  discovery.start(vi.fn(), vi.fn());
  discovery.stop();
  ready();
  await vi.advanceTimersByTimeAsync(0);
  expect(fake.calls.filter(call => call.startsWith('startScan'))).toEqual([]);
});
