/*
 * Takes the set-up through picking, refusing, permissions and the one-time offer, with the
 * system's picker played by functions put on the vehicleLink fake. These share the device list and
 * the call log below, so a test can change what the car has and check the order of disconnecting,
 * picking and connecting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { uk } from '../../i18n/strings';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { fake as store } from '../../platform/keyValue.memory';
import { vehicleLink } from '../../platform/modules/vehicleLink.memory';
import { fake as permissions } from '../../platform/permissions.memory';
import { fake as screens } from '../../platform/screens.memory';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { isWakeOffered } from '../settings/preferences';
import { fakeSource } from '../testing/fakeSource';
import { type WakeDevice, WakeSetup, wakeToOffer } from './wakeSetup';

const CAR: WakeDevice = { address: 'AA:BB', name: 'My car' };

let devices: WakeDevice[];
let picked: WakeDevice | null;
let calls: unknown[];

beforeEach(() => {
  store.reset();
  dialogs.reset();
  permissions.reset();
  screens.reset();
  devices = [];
  picked = CAR;
  calls = [];
  Object.assign(vehicleLink, {
    wakeSupported: () => true,
    wakeDevices: () => devices,
    async addWakeDevice(adapterId: string | null) {
      calls.push(`pick beside ${adapterId}`);
      if (picked) devices = [...devices, picked];
      return picked;
    },
    forgetWakeDevice(address: string) {
      devices = devices.filter(device => device.address !== address);
    },
  });
});
// The functions sit on a module-wide object, so they are removed again by name; one added above
// belongs in this list too.
afterEach(() => {
  for (const name of ['wakeSupported', 'wakeDevices', 'addWakeDevice', 'forgetWakeDevice'])
    Reflect.deleteProperty(vehicleLink, name);
});

function createSetup(activeId = 'ble:x') {
  // The prefix becomes the transport: "ble:x" gives "ble", which is disconnected before picking,
  // while "spp:aa:bb" gives "spp" and is left alone.
  const known = [{ id: activeId, transport: activeId.split(':')[0] }] as LinkSnapshot['devices'];
  const link = fakeSource({ activeDeviceId: activeId, devices: known });
  return new WakeSetup({
    link: { ...link, disconnect: async () => void calls.push('disconnect') },
    recorder: fakeSource({ state: 'idle' as const }),
    // With the ignition off this goes on until the car is started.
    autoConnect: () => new Promise(() => calls.push('connect')),
  });
}

test('the driver picks a device of the car and allows the position at all times', async () => {
  permissions.setReply('location', 'granted');
  permissions.setReply('backgroundLocation', 'granted');
  const setup = createSetup();
  // Not awaited yet, because turnOn can't finish until the question about the position is answered
  // below.
  const done = setup.turnOn('ble:x');
  expect(setup.getSnapshot().busy).toBe(true);
  await vi.waitFor(() => dialogs.press(uk.continue));
  expect(await done).toBe(true);
  // turnOn starts its refresh without waiting for it, so locationAlways may still be null when it
  // returns.
  await vi.waitFor(() =>
    expect(setup.getSnapshot()).toEqual({
      supported: true,
      on: true,
      devices: [CAR],
      locationAlways: true,
      busy: false,
    }),
  );
  expect(calls).toEqual(['disconnect', 'pick beside ble:x', 'connect']);
  expect(permissions.requests).toEqual(['notifications', 'location', 'backgroundLocation']);
  // refresh() reads the devices before its first await, so the state is already off on the next
  // line.
  setup.turnOff();
  expect(setup.getSnapshot().on).toBe(false);
});

test('an adapter that can not start the app is refused', async () => {
  // The picked "AA:BB" becomes "spp:aa:bb" in lower case and matches this adapter, so it is
  // forgotten and no permission is asked for.
  const setup = createSetup('spp:aa:bb');
  expect(await setup.turnOn(null)).toBe(false);
  expect(dialogs.alerts.map(({ title }) => title)).toEqual([uk.wakeAdapterPickedTitle]);
  expect([devices, calls]).toEqual([[], ['pick beside null']]);
});

test('what was refused for good leads to the settings', async () => {
  permissions.set('location', 'granted');
  permissions.set('backgroundLocation', 'denied');
  const setup = createSetup();
  const asked = setup.allowLocation();
  await vi.waitFor(() => expect(dialogs.alerts[0]?.message).toBe(uk.wakeLocationSettingsBody));
  dialogs.press(uk.continue);
  await asked;
  // The position in front is already granted and the background one can't be asked for again, so
  // the settings open without any request.
  expect([screens.calls, permissions.requests]).toEqual([[['openAppSettings']], []]);
  expect(setup.getSnapshot().locationAlways).toBe(false);
});

test('it is offered until it is set up', () => {
  expect(wakeToOffer()).toBe(true);
  expect(isWakeOffered()).toBe(false);
  devices = [CAR];
  expect(wakeToOffer()).toBe(false);
  // The call with a device present marked the offer as made, so removing the device doesn't bring
  // it back.
  devices = [];
  expect(wakeToOffer()).toBe(false);
});
