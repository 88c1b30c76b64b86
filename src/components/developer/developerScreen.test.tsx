// @vitest-environment happy-dom
import { cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { PlatformError } from '../../platform/errors';
import { documentsUri, list, readText } from '../../platform/files.memory';
import { fake as car } from '../../platform/modules/carScreen.memory';
import { fake as sensors } from '../../platform/modules/sensorCapture.memory';
import { vehicleLink as bluetooth } from '../../platform/modules/vehicleLink.memory';
import { fake as screens } from '../../platform/screens.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { plugInKnownAdapter, restartApp } from '../../services/runtime/testing/emulatedDevice';
import { firmwareNoticeDue, markFirmwareAsked } from '../../vehicle/adapters/firmware';
import { newDrawingPhone, openScreen, pass, press } from '../testing/drawnScreen';
import { DeveloperScreen } from './DeveloperScreen';

// Without a factory vitest takes the mock from a __mocks__ folder beside the module, or else mocks
// its exports by itself.
vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  // The screen is unmounted while the test's clock still runs, so that its clean-ups meet the same
  // timers that it started.
  cleanup();
  vi.useRealTimers();
  // The fake is shared by the whole file, and a window function left in it would show car buttons
  // in the next test.
  car.set({ openCarScreen: null });
});

const flip = (name: string) => fireEvent.click(screen.getByRole('switch', { name }));

test('each control changes its own setting alone, which holds after a restart', async () => {
  // The spy still calls the real method, so the settings are stored as well as recorded.
  const changed = vi.spyOn(getRuntime(), 'setDevSettings');
  await openScreen(DeveloperScreen);
  for (const name of [en.showEmulators, en.showParticles, en.outageButton, en.phoneOnlySetting]) flip(name);
  // A second flip must send false, which shows that the switch works from the current value.
  flip(en.showParticles);
  // The name of the row is its label and value run together, so this also checks the starting
  // value of 5 s.
  await press('RPM period (engine on)5 s ›');
  expect(changed.mock.calls.flat()).toEqual([
    { showEmulators: true },
    { showParticles: true },
    { outageButton: true },
    { phoneOnly: true },
    { showParticles: false },
    { rpmPeriodS: 10 },
  ]);
  // The old screen goes before the restart, so that what is drawn next can only come from the
  // stored settings.
  cleanup();
  restartApp();
  await openScreen(DeveloperScreen);
  const switches = screen.getAllByRole<HTMLInputElement>('switch').map(({ checked }) => checked);
  // In the order of the page; the particles are off again after their two flips.
  expect(switches).toEqual([true, false, true, true]);
  await press('RPM period (engine on)10 s ›');
  expect(getRuntime().getDevSettings().rpmPeriodS).toBe(2);
});

test('a running drive asks for the rpm as often as was just chosen', async () => {
  plugInKnownAdapter();
  const asked = vi.spyOn(bluetooth, 'transact');
  await openScreen(DeveloperScreen);
  await press(en.elmTerminal);
  // No adapter is active yet, so the button is disabled and the press opens nothing.
  expect(screens.calls).toEqual([]);
  // Not awaited: connecting needs the test's clock to move, which only the next line does.
  void getRuntime().link.connect('ble:OBDII');
  await pass(20_000);
  await press(en.elmTerminal);
  expect(screens.calls).toEqual([['push', '/debug-terminal']]);
  const timesAMinute = async () => {
    asked.mockClear();
    await pass(60_000);
    // 010C is the OBD request for the engine speed. The prefix is enough, as more may follow it in
    // the command.
    return asked.mock.calls.filter(([command]) => command.startsWith('010C')).length;
  };
  // 60 s at one request in 5 s make 12; after the press the period is 10 s, which makes 6.
  expect(await timesAMinute()).toBe(12);
  await press(/5 s/);
  expect(await timesAMinute()).toBe(6);
});

test('the app ends as the system would end it, once the trip log has the reason', async () => {
  // The marker needs a trip that is being recorded, or there would be no file to find it in.
  getRuntime().recorder.manualStart();
  await openScreen(DeveloperScreen);
  await press(en.simulateKill);
  dialogs.press(en.cancel);
  // Longer than the delay of 1500 ms, so a kill started in spite of the cancel would show.
  await pass(2000);
  expect(sensors.calls).not.toContain('simulateSystemKill');
  await press(en.simulateKill);
  dialogs.press(en.simulateKillGo);
  // One millisecond short of the delay, then the last one: the kill may come neither earlier nor
  // later.
  await pass(1499);
  expect(sensors.calls).not.toContain('simulateSystemKill');
  await pass(1);
  expect(sensors.calls).toContain('simulateSystemKill');
  const trips = `${documentsUri}/trips`;
  expect(readText(`${trips}/${list(trips)[0].name}`)).toContain(
    'developer: the app ended as the system would',
  );
});

test('each adapter is reminded of its firmware again', async () => {
  const adapter = { deviceId: 'ble:1', name: 'OBDLink MX+' };
  markFirmwareAsked(adapter.deviceId);
  await openScreen(DeveloperScreen);
  // Having been asked once, this adapter has no notice due until the button forgets it.
  expect(firmwareNoticeDue(adapter)).toBeNull();
  await press(en.fwResetAsked);
  expect(firmwareNoticeDue(adapter)).toBe('obdlink');
  dialogs.press('OK');
});

test('an emulated car shows the app on its screen where there is room for one', async () => {
  const open = vi.fn();
  car.set({ openCarScreen: open });
  await openScreen(DeveloperScreen);
  // The platform can open a window here, but the setting is still off.
  expect(screen.queryByRole('button', { name: /CarPlay/ })).toBeNull();
  flip(en.showEmulators);
  await press(/CarPlay/);
  await press(/Android Auto/);
  expect(open.mock.calls).toEqual([['carPlay'], ['androidAuto']]);
  // From now on the window is refused, which has to end in an alert and not in a thrown error.
  open.mockImplementation(() => {
    throw new PlatformError('denied', 'no window');
  });
  await press(/CarPlay/);
  expect(dialogs.alerts).toMatchObject([{ title: en.carScreenBlocked }]);
  dialogs.press('OK');
  cleanup();
  car.set({ openCarScreen: null });
  // The setting is still on, so only the missing window function can hide the buttons now.
  await openScreen(DeveloperScreen);
  expect(screen.queryByRole('button', { name: /CarPlay/ })).toBeNull();
});
