// @vitest-environment happy-dom
import { act, cleanup, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { driveProfileNext } from '../../devtools/emulator/drivingEmulator';
import { en } from '../../i18n/strings';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { kvStore } from '../../platform/kvStore';
import { fake as bluetooth, vehicleLink } from '../../platform/modules/vehicleLink.memory';
import { fake as screens } from '../../platform/screens.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { plugInKnownAdapter } from '../../services/runtime/testing/emulatedDevice';
import { isHeldForUpdater, releaseUpdaterHold } from '../../vehicle/adapters/firmware';
import { button, newDrawingPhone, openScreen, pass, press } from '../testing/drawnScreen';
import { FirmwareScreen } from './FirmwareScreen';
import { VehicleScreen } from './VehicleScreen';

// Without a factory, vitest uses the module's __mocks__ neighbour if there is one and mocks it
// automatically otherwise. The call is hoisted above the imports.
vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
// The screen goes first, then what outlives it: the emulator's drive and the updater hold are kept
// outside the components and would leak into the next test.
afterEach(() => {
  cleanup();
  driveProfileNext(null);
  releaseUpdaterHold();
  vi.useRealTimers();
});

/**
 * Asks for the runtime at each call, so a test reads the state of that moment.
 */
const linkState = () => getRuntime().link.getSnapshot();
/**
 * Anchored only at the start, because a row's name goes on with its details.
 */
const STN = /^Emulator · OBDLink/;

test('a link brings the emulated adapters and their drive; without them "Connect" leads to none', async () => {
  const view = await openScreen(VehicleScreen);
  expect(button(STN)).toBeNull();
  // The first screen must go, or the queries would search two at once.
  view.unmount();
  // Both points of the profile are at 40, so the expected speed does not hang on the exact moment
  // of reading.
  await openScreen(VehicleScreen, { emulators: '1', cycle: '0:40,10:40' });
  await press(STN);
  await pass(20_000);
  screen.getByText(en.carRunning);
  screen.getByText('40 km/h');
  await press(en.disconnect);
  expect(button(en.connect)).not.toBeNull();

  // The adapter just used is an emulated one. With emulators hidden it may appear neither in the
  // list nor behind "Connect".
  act(() => getRuntime().setDevSettings({ showEmulators: false }));
  expect([button(en.connect), button(STN)]).toEqual([null, null]);
});

test('the adapter in use is checked for newer firmware, changed and forgotten', async () => {
  await openScreen(VehicleScreen, { emulators: '1' });
  await press(STN);
  await pass(20_000);
  await press(en.fwCheck);
  const asked = { updater: 'obdlink', adapter: 'Emulator · OBDLink (STN)', again: '1' };
  expect(screens.calls).toContainEqual(['push', '/adapter-firmware', asked]);
  // While an adapter is active the picker stays closed until "change" is pressed, so neither label
  // of the search button is there.
  expect(button(en.scan) ?? button(en.stopScan)).toBeNull();
  await press(en.changeAdapter);
  await press(/^Emulator · ELM327/);
  await pass(20_000);
  // The second adapter has no updater, so the firmware button goes with the change.
  expect([linkState().activeDeviceId, button(en.fwCheck)]).toEqual(['emulator:genuine', null]);
  await press(en.forget);
  await pass(1000);
  const remembered = linkState().devices.filter(({ rank }) => rank === 'remembered');
  // Forgetting drops the active adapter alone; the one used before stays remembered and becomes
  // the next to connect.
  expect([linkState().activeDeviceId, remembered.map(({ id }) => id)]).toEqual([null, ['emulator:stn']]);
  // In the list, and beside "Connect".
  expect(screen.getAllByText('Emulator · OBDLink (STN)')).toHaveLength(2);
});

test('lets the driver choose a device that looks like no adapter, and asks before it is tried', async () => {
  // This makes unfolding the other devices start a search for any device, which the call recorded
  // below shows. The flag is deleted afterwards, as the fake module is shared.
  vehicleLink.scanNeedsTap = true;
  onTestFinished(() => void delete vehicleLink.scanNeedsTap);
  await openScreen(VehicleScreen);
  await press(en.showOtherDevices);
  expect(bluetooth.calls.at(-1)).toMatch(/^startScan any /);
  act(() => {
    bluetooth.emit('onScanBatch', {
      devices: [{ id: 'ble:9', name: 'Speaker', serviceUuids: [], seenUs: 1 }],
    });
  });
  // The note stays although the speaker is listed, since it counts just the remembered devices and
  // those that look like adapters.
  screen.getByText(en.noAdaptersFound);
  await press(/^Speaker/);
  dialogs.press(en.no);
  // Declining leaves the link untouched, so the same row can be pressed again.
  expect(linkState().activeDeviceId).toBeNull();
  await press(/^Speaker/);
  dialogs.press(en.yes);
  await pass(100);
  expect(linkState().activeDeviceId).toBe('ble:9');
});

test('the speed of a car that falls silent does not stay', async () => {
  plugInKnownAdapter();
  await openScreen(VehicleScreen);
  await press(en.connect);
  await pass(20_000);
  screen.getByText('50 km/h');
  // From here on the car gives no data while the adapter itself still answers. The engine becomes
  // unknown, and the row then shows no speed in place of the last one.
  bluetooth.onTransact = async () => ({ raw: 'NO DATA\r\r>', status: 'ok', txUs: 0, rxUs: 0 });
  await pass(5000);
  expect(screen.queryByText('50 km/h')).toBeNull();
  screen.getByText(en.carWaiting);
});

test('an adapter that could not be reached is explained, and tried again with one press', async () => {
  await openScreen(VehicleScreen);
  // The device is recognised as an adapter, so the press below connects without a question.
  const devices = [{ id: 'ble:OBDII', name: 'OBDII', serviceUuids: ['FFF0'], seenUs: 1 }];
  act(() => bluetooth.emit('onScanBatch', { devices }));
  // Fails at once, with the code that linkErrorText explains as an adapter out of reach.
  bluetooth.onConnect = async () => {
    throw Object.assign(new Error('no connection in 15 s'), { code: 'timeout' });
  };
  await press(/^OBDII/);
  screen.getByText(en.adapterUnreachable);
  // Puts a working adapter in place of the failing one before the second attempt.
  plugInKnownAdapter();
  await press(en.connect);
  await pass(20_000);
  expect([linkState().link, screen.queryByText(en.adapterUnreachable)]).toEqual(['polling', null]);
});

// One fault never finishes connecting, the other connects but gets no answer to what is sent.
test.each([
  ['can’t be reached', en.adapterUnreachable, { onConnect: () => new Promise<never>(() => {}) }],
  [
    'doesn’t answer',
    en.adapterSilent,
    { onTransact: async () => ({ raw: '', status: 'timeout' as const, txUs: 0, rxUs: 0 }) },
  ],
])('says what may help when an adapter %s for long', async (_, text, fault) => {
  plugInKnownAdapter();
  // Laid over the working adapter, so it has to come after plugInKnownAdapter.
  Object.assign(bluetooth, fault);
  await openScreen(VehicleScreen);
  await press(en.connect);
  await pass(20_000);
  // Patience first: after 20 seconds there is no explanation yet, and after 30 it must be there.
  expect(screen.queryByText(text)).toBeNull();
  await pass(10_000);
  screen.getByText(text);
});

test('asks the browser for one adapter at a time, and only after a tap', async () => {
  // Two remembered adapters verified at the same time, stored before the screen opens so that the
  // link finds them.
  const known = ['B', 'A'].map(id => ({ id, transport: 'ble', name: id, lastVerifiedAt: 1 }));
  kvStore.setJson('vehicleLink.adapters', known);
  // No adapter may be used without asking, and no request is ever settled, so a second one could
  // not hide behind the end of the first.
  vehicleLink.isAllowed = () => false;
  onTestFinished(() => void delete vehicleLink.isAllowed);
  bluetooth.onConnect = () => new Promise(() => {});
  await openScreen(VehicleScreen);
  // So it is told when the driver has just picked a new adapter.
  bluetooth.emit('onBluetoothState', { state: 'poweredOn' });
  await pass(1000);
  // Neither opening the screen nor the news that Bluetooth is on may lead to a request.
  expect(bluetooth.connectRequests).toEqual([]);
  // In the list, and beside "Connect".
  expect([screen.getAllByText('A').length, screen.getAllByText('B').length]).toEqual([1, 2]);
  await press(en.connect);
  await pass(20_000);
  // Even after 20 seconds without an outcome, A has not been asked for.
  expect(bluetooth.connectRequests.map(({ id }) => id)).toEqual(['B']);
});

test('says where adapters can be used, in a browser that has no Bluetooth', async () => {
  // Set before the screen opens, because the picker reads the state while it draws.
  bluetooth.state = 'unsupported';
  await openScreen(VehicleScreen);
  screen.getByText(en.bluetoothUnsupported);
  const waysToSearch = [en.scan, en.stopScan, en.pairMfi, en.showOtherDevices];
  // Filtering by name makes a failure tell which button was left over.
  expect(waysToSearch.filter(name => button(name))).toEqual([]);
});

test('lends the adapter to its updater app once, and takes it back however the screen closes', async () => {
  plugInKnownAdapter();
  const { link } = getRuntime();
  // The adapter must be connected first, as only an active one can be lent.
  void link.connect('ble:OBDII');
  await pass(20_000);
  const view = await openScreen(FirmwareScreen, { updater: 'vgate', adapter: '' });
  screen.getByText(/^This is the first time this adapter has connected/);
  // The first press turns this into the secondary button under the same label, so the second press
  // finds it again. It opens the store once more but must not lend anew.
  await press('Get VgateFwUpdater');
  await press('Get VgateFwUpdater');
  expect([linkState().activeDeviceId, isHeldForUpdater()]).toEqual([null, true]);
  expect(screens.calls.filter(([call]) => call === 'openLink')).toHaveLength(2);
  // Closes the screen without touching its buttons: the return of the adapter must hang on the
  // closing alone.
  view.unmount();
  await pass(20_000);
  expect([linkState().link, isHeldForUpdater()]).toEqual(['polling', false]);
});
