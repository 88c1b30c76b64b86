/*
 * Drives the Web Bluetooth link against a fake browser, on fake timers, from picking a device to
 * losing it. A fake adapter records the packets written to it, and a helper plays its
 * notifications back, so both directions of the serial line can be checked. Link states and
 * unsolicited texts land in one list, which lets a test compare their order. Time moves only when
 * a test advances it; advancing by 0 just lets pending promises settle.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectRequest } from './vehicleLinkTypes';
import { createWebBluetoothLink } from './webBluetooth';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * The id is the one the link reports for a device named OBDII, so a scan's result and this request
 * mean the same device.
 */
const REQUEST: ConnectRequest = {
  id: 'ble:OBDII',
  transport: 'ble',
  timeoutMs: 15_000,
  profiles: [{ id: 'fff0', service: 'FFF0', notify: 'FFF1', write: 'FFF2' }],
};

/**
 * The browser is asked with the full form of the UUID, while the link's callers give and get the
 * short "FFF0".
 */
const FFF0 = '0000fff0-0000-1000-8000-00805f9b34fb';

/** An adapter behind the browser's Bluetooth interface, as far as the module uses it. */
function createBrowser() {
  const written: string[] = [];
  // An event target with a `value`, because Web Bluetooth leaves the received bytes on the
  // characteristic and then fires an event.
  const notify = Object.assign(new EventTarget(), {
    uuid: 'fff1',
    properties: { notify: true },
    value: undefined as DataView | undefined,
    startNotifications: async () => notify,
    stopNotifications: async () => notify,
  });
  const write = {
    uuid: 'fff2',
    properties: { writeWithoutResponse: true },
    // One entry for each write, so tests see where a command was cut; `void` drops the new length
    // that `push` returns.
    writeValueWithoutResponse: async (bytes: Uint8Array) =>
      void written.push(new TextDecoder().decode(bytes)),
  };
  // The server hands out this very array, so a test changes what the device offers by editing it
  // in place.
  const services = [{ uuid: 'fff0', getCharacteristics: async () => [notify, write] }];
  const server = { connected: true, getPrimaryServices: async () => services };
  const gatt = { connect: vi.fn(async () => server), disconnect: vi.fn() };
  const device = Object.assign(new EventTarget(), { id: 'x', name: 'OBDII', gatt });
  const bluetooth = Object.assign(new EventTarget(), {
    available: true,
    // Read at each call, so a test can switch Bluetooth off midway.
    getAvailability: async () => bluetooth.available,
    requestDevice: vi.fn(async () => device),
  });
  const link = createWebBluetoothLink(bluetooth as unknown as Bluetooth);
  const events: unknown[] = [];
  link.addListener('onLinkState', event => events.push(event));
  link.addListener('onUnsolicited', ({ text }) => events.push(text));
  const say = (text: string) => {
    // The value has to be in place before the event, since the listener reads it from the
    // characteristic.
    notify.value = new DataView(new TextEncoder().encode(text).buffer);
    notify.dispatchEvent(new Event('characteristicvaluechanged'));
  };
  return { link, bluetooth, device, gatt, services, written, events, say };
}

test('a picked device is reported, and connects without another choice', async () => {
  const { link, bluetooth } = createBrowser();
  expect(link.getBluetoothState()).toBe('notDetermined');
  const batches: unknown[] = [];
  link.addListener('onScanBatch', ({ devices }) => batches.push(...devices));
  link.startScan(['FFF0'], ['OBD']);
  expect(bluetooth.requestDevice).toHaveBeenCalledWith(
    expect.objectContaining({ filters: [{ services: [FFF0] }, { namePrefix: 'OBD' }] }),
  );
  await vi.advanceTimersByTimeAsync(0);
  expect(batches).toMatchObject([{ id: 'ble:OBDII', name: 'OBDII', serviceUuids: ['FFF0'] }]);
  expect(link.getBluetoothState()).toBe('poweredOn');
  expect(await link.connect(REQUEST)).toMatchObject({
    gatt: { service: 'FFF0', notify: 'FFF1', write: 'FFF2' },
  });
  // Still the one call made by the scan: connecting used the device picked there.
  expect(bluetooth.requestDevice).toHaveBeenCalledOnce();
});

test('an adapter that looks like none can be picked among all devices', async () => {
  const { link, bluetooth } = createBrowser();
  const batches: unknown[] = [];
  link.addListener('onScanBatch', ({ devices }) => batches.push(...devices));
  link.startScan(['FFF0']);
  // The services are named even here, because the browser denies a page access to any it did not
  // ask for.
  expect(bluetooth.requestDevice).toHaveBeenCalledWith({ acceptAllDevices: true, optionalServices: [FFF0] });
  await vi.advanceTimersByTimeAsync(0);
  expect(batches).toMatchObject([{ id: 'ble:OBDII', serviceUuids: [] }]);
});

test('an adapter without a name is found again on the next page, if need be among all devices', async () => {
  const { link, bluetooth, device } = createBrowser();
  // With no name to build on, the id cannot be "ble:OBDII"; the test takes it from the scan's
  // report.
  Object.assign(device, { name: undefined });
  const ids: string[] = [];
  link.addListener('onScanBatch', ({ devices }) => ids.push(...devices.map(({ id }) => id)));
  link.startScan(['FFF0']);
  await vi.advanceTimersByTimeAsync(0);

  // A second link over the same browser stands for the next page: it knows no picked device, and
  // the browser's own id has changed as well.
  Object.assign(device, { id: 'y' });
  const next = createWebBluetoothLink(bluetooth as unknown as Bluetooth);
  const request = { ...REQUEST, id: ids[0] };
  // Closing the first chooser, filtered by service, fails this connect; the next connect then
  // offers all devices.
  bluetooth.requestDevice.mockRejectedValueOnce(new DOMException('closed', 'NotFoundError'));
  await expect(next.connect(request)).rejects.toMatchObject({ code: 'device-not-found' });
  expect(bluetooth.requestDevice).toHaveBeenLastCalledWith(
    expect.objectContaining({ filters: [{ services: [FFF0] }] }),
  );
  await next.connect(request);
  expect(bluetooth.requestDevice).toHaveBeenLastCalledWith(
    expect.objectContaining({ acceptAllDevices: true }),
  );
  // From here on the second link knows the device, so a third connect must open no chooser.
  bluetooth.requestDevice.mockClear();
  await next.connect(request);
  expect(bluetooth.requestDevice).not.toHaveBeenCalled();
});

test('looks for allowed devices by itself, and connects to one as soon as the browser has named it', async () => {
  const { device, ...browser } = createBrowser();
  // The device comes from `getDevices`, as one allowed earlier. Connecting right after creation
  // checks that the link waits for that list instead of opening a chooser.
  const bluetooth = Object.assign(browser.bluetooth, { getDevices: async () => [device] });
  const link = createWebBluetoothLink(bluetooth as unknown as Bluetooth);
  const states: string[] = [];
  link.addListener('onBluetoothState', ({ state }) => states.push(state));
  await link.connect(REQUEST);
  expect(states).toEqual(['notDetermined', 'poweredOn']);
  expect(bluetooth.requestDevice).not.toHaveBeenCalled();
});

test('puts cut replies together and sends long commands in packets', async () => {
  const { link, written, events, say } = createBrowser();
  await link.connect(REQUEST);
  // 22 characters and the carriage return make 23 bytes, which go out as packets of 20 and 3.
  const answer = link.transact('STFPA18DAF110,1FFFFFFF', 1000);
  await vi.advanceTimersByTimeAsync(0);
  expect(written.splice(0)).toEqual(['STFPA18DAF110,1FFFFF', 'FF\r']);
  say('O');
  // The prompt ends the answer even inside a notification: "7E8" behind it belongs to no exchange
  // and is reported as unsolicited.
  say('K\r\r>7E8');
  expect(await answer).toMatchObject({ raw: 'OK\r\r>', status: 'ok' });
  expect(events).toEqual(['7E8']);

  const late = link.transact('010D', 1000);
  say('41 0');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await late).toMatchObject({ raw: '41 0', status: 'timeout' });
  // The command has already timed out with "41 0", so its remainder must not leak into a later
  // answer.
  say('D 32\r\r>');
  expect(events).toEqual(['7E8', 'D 32\r\r>']);
});

test('a dropped link is told before the command in flight fails', async () => {
  const { link, device, events } = createBrowser();
  await link.connect(REQUEST);
  // The failure's code goes into the same list as the link states, which proves the order of the
  // two.
  const answer = link.transact('010D', 1000).catch(({ code }) => events.push(code));
  device.dispatchEvent(new Event('gattserverdisconnected'));
  await answer;
  expect(events).toEqual([expect.objectContaining({ state: 'disconnected' }), 'link-lost']);
  await expect(link.transact('010D', 1000)).rejects.toMatchObject({ code: 'not-connected' });
});

test('tries until the limit, and without one until the disconnect', async () => {
  const { link, gatt } = createBrowser();
  gatt.connect.mockRejectedValue(new Error('out of reach'));
  // The expectation is attached before time moves, so the rejection finds a handler when it comes.
  const limited = expect(link.connect(REQUEST)).rejects.toThrow('no connection in 15 s: out of reach');
  await vi.advanceTimersByTimeAsync(20_000);
  await limited;
  expect(gatt.connect.mock.calls.length).toBeGreaterThan(10);

  const endless = expect(link.connect({ ...REQUEST, timeoutMs: 0 })).rejects.toMatchObject({
    code: 'cancelled',
  });
  // A limit of 0 keeps trying for a whole hour; only the disconnect ends it, and the count below
  // must then stand still.
  await vi.advanceTimersByTimeAsync(3600_000);
  await link.disconnect();
  await endless;
  const tries = gatt.connect.mock.calls.length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(gatt.connect.mock.calls.length).toBe(tries);
});

test('an adapter that stays out of reach leaves nothing of each try in memory', async () => {
  const { link, gatt } = createBrowser();
  // Weak references, so that the list itself keeps none of the errors alive.
  const problems: WeakRef<Error>[] = [];
  // The mock would keep what it answered.
  const connect = async () => {
    const problem = new Error('out of reach');
    problems.push(new WeakRef(problem));
    throw problem;
  };
  Object.assign(gatt, { connect });
  link.connect({ ...REQUEST, timeoutMs: 0 }).catch(() => {});
  await vi.advanceTimersByTimeAsync(60_000);
  // The flag affects only contexts created after it is set, so `gc` is fetched from a new one.
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  expect(problems.length).toBeGreaterThan(50);
  // Not zero, as the latest tries may still be held; a leak would keep all of the more than 50.
  expect(problems.filter(problem => problem.deref()).length).toBeLessThan(5);
});

test('a connect that Chrome never ends is given up and made again', async () => {
  const { link, gatt, events, say } = createBrowser();
  let connectLate = () => {};
  const server = await gatt.connect();
  // Only the first try hangs; the one after it gets the mock's usual server.
  gatt.connect.mockReturnValueOnce(
    new Promise(resolve => {
      connectLate = () => resolve(server);
    }),
  );
  const connected = link.connect({ ...REQUEST, timeoutMs: 0 });
  await vi.advanceTimersByTimeAsync(19_000);
  // The hanging try is still left alone after 19 s and has been replaced by 22 s, with a single
  // disconnect.
  expect(gatt.disconnect).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await connected).toMatchObject({ deviceInfo: { name: 'OBDII' } });
  expect(gatt.disconnect).toHaveBeenCalledOnce();
  // Its late end must not listen a second time.
  connectLate();
  await vi.advanceTimersByTimeAsync(0);
  // Had the late connect subscribed too, this text would be listed twice.
  say('7E8');
  expect(events).toEqual(['7E8']);
});

test('a connect that was given up leaves the next one alone', async () => {
  const { link, gatt } = createBrowser();
  gatt.connect.mockReturnValueOnce(new Promise(() => {}));
  const first = expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'cancelled' });
  await vi.advanceTimersByTimeAsync(5000);
  // The second connect cancels the first, which is still hanging.
  await link.connect(REQUEST);
  await first;
  gatt.disconnect.mockClear();
  // Long enough for the first try's give-up to have come due; if it still fired, it would cut the
  // new connection.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(gatt.disconnect).not.toHaveBeenCalled();
});

test('where a device has several serial services, the one that answers is taken', async () => {
  const { link, services, written, say, events } = createBrowser();
  const [adapter] = services;
  // Taken from another fake browser, so whatever is written to this service misses `written` and
  // is never answered.
  const look = createBrowser().services[0];
  services.unshift({ ...look, uuid: 'ffe0' });
  const profiles = [{ id: 'ffe0', service: 'FFE0' }, ...REQUEST.profiles];
  const connected = link.connect({ ...REQUEST, profiles });
  await vi.advanceTimersByTimeAsync(2000);
  expect(written).toEqual(['ATI\r']);
  say('ELM327 v1.5\r\r>');
  expect(await connected).toMatchObject({ gatt: { service: 'FFF0' } });
  // The answer to the probe is used up by the connect and not reported as unsolicited.
  expect([adapter.uuid, events]).toEqual(['fff0', []]);
});

test('without a device that the page may use, nothing connects by itself, with Bluetooth off either', async () => {
  const { link, bluetooth } = createBrowser();
  bluetooth.available = false;
  await link.initialize('');
  expect(link.getBluetoothState()).toBe('notDetermined');
});

test('says what keeps it from connecting', async () => {
  const { link, bluetooth, gatt, services } = createBrowser();
  // The same SecurityError means different things: from the chooser no device was found, from
  // `gatt.connect` further down the permission is gone and the device is forgotten.
  bluetooth.requestDevice.mockRejectedValueOnce(new DOMException('no tap', 'SecurityError'));
  await expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'device-not-found' });
  bluetooth.requestDevice.mockRejectedValueOnce(new DOMException('by policy', 'NotAllowedError'));
  await expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'bluetooth-unauthorized' });
  // Empties the shared array, so the device offers nothing and the message is an empty JSON list.
  const uart = services.splice(0);
  await expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'no-uart-service', message: '[]' });
  services.push(...uart);
  gatt.connect.mockRejectedValueOnce(new DOMException('withdrawn', 'SecurityError'));
  await expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'bluetooth-unauthorized' });
  expect(link.isAllowed?.(REQUEST.id)).toBe(false);
  gatt.connect.mockRejectedValue(new Error('no radio'));
  bluetooth.available = false;
  // No time is advanced here, so this failure cannot depend on the 15 s limit running out.
  await expect(link.connect(REQUEST)).rejects.toMatchObject({ code: 'bluetooth-off' });
  expect(link.getBluetoothState()).toBe('poweredOff');
});
