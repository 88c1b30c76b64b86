/*
 * Runs NativeDiscovery against the in-memory fake of vehicleLink, with fake timers standing in for
 * the minute of a search. The tests emit scan and accessory events through the fake, then compare
 * what reached onDevices and onEnd with the calls the fake recorded. The scan starts in a promise
 * callback, so each test advances the timers by 0 ms before it looks for one.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fake, vehicleLink } from '../../platform/modules/vehicleLink.memory';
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
  // The scan batch named neither transport nor name, so "ble" and null are filled in. The last
  // entry is the empty accessory list, which joins to an empty string.
  expect(found.slice(1)).toEqual(['mfi:1:com.obdlink mfi OBDLink MX+', 'ble:7 ble null', '']);
  expect(fake.calls.at(-1)).toMatch(/^startScan FFF0 FFE0 18F0 .* BEEF$/);

  await vi.advanceTimersByTimeAsync(60_000);
  expect(onEnd).toHaveBeenCalledOnce();
  // Ending by itself goes through stop(), which removes the listeners as well as stopping the
  // scan.
  expect([fake.calls.at(-1), fake.listeners('onScanBatch')]).toEqual(['stopScan', 0]);
});

test('a chooser opens for a tap alone, and the search lasts as long as it is open', async () => {
  vehicleLink.scanNeedsTap = true;
  // The flag sits on the shared module object, so it is taken away even if this test fails.
  onTestFinished(() => void delete vehicleLink.scanNeedsTap);
  const found = vi.fn();
  const onEnd = vi.fn();
  const discovery = new NativeDiscovery(() => true);
  const scans = () => fake.calls.filter(call => call.startsWith('startScan')).length;
  discovery.start(found, onEnd);
  await vi.advanceTimersByTimeAsync(0);
  // Without a tap the four emulators are still offered, then onEnd comes at once and no scan
  // starts.
  expect([found.mock.calls[0][0].length, onEnd.mock.calls.length, scans()]).toEqual([4, 1, 0]);

  discovery.start(found, onEnd, { byDriver: true });
  // Five times the usual minute: no timer is set for a chooser, so onEnd stays at one call until
  // onScanEnd arrives.
  await vi.advanceTimersByTimeAsync(300_000);
  expect([onEnd.mock.calls.length, scans()]).toEqual([1, 1]);
  fake.emit('onScanEnd', {});
  expect([onEnd.mock.calls.length, fake.listeners('onScanBatch')]).toEqual([2, 0]);
});

test('a search stopped before Bluetooth was ready never scans', async () => {
  let ready = () => {};
  fake.onInitialize = () => new Promise(resolve => (ready = resolve));
  const discovery = new NativeDiscovery(() => false);
  discovery.start(vi.fn(), vi.fn());
  // Stopping clears the search that the pending initialize callback compares itself with, so the
  // callback returns before startScan.
  discovery.stop();
  ready();
  await vi.advanceTimersByTimeAsync(0);
  expect(fake.calls.filter(call => call.startsWith('startScan'))).toEqual([]);
});
