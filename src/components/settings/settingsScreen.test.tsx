// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadMapPreferences } from '../../config/mapPreferences';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { en, uk } from '../../i18n/strings';
import { fake as controls } from '../../platform/controls.memory';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { getColorScheme } from '../../platform/display.memory';
import { PlatformError } from '../../platform/errors';
import { fake as keyValue } from '../../platform/keyValue.memory';
import { vehicleLink } from '../../platform/modules/vehicleLink.memory';
import { fake as permissions } from '../../platform/permissions.memory';
import { fake as screens } from '../../platform/screens.memory';
import { fake as sound } from '../../platform/sound.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { newPhone, restartApp } from '../../services/runtime/testing/emulatedDevice';
import { isDeveloperUnlocked } from '../../services/settings/preferences';
import { loadSpeedPreferences } from '../../services/speed/speedPreferences';
import { loadVoiceVolume } from '../../services/voice/voiceSettings';
import { SettingsScreen } from './SettingsScreen';

/**
 * Hoisted because `vi.mock` is moved above the imports, where an ordinary constant wouldn't exist
 * yet.
 */
const build = vi.hoisted(() => ({ isStore: true, email: 'help@example.org' as string | null }));
vi.mock('../../services/settings/buildSettings', async original => ({
  ...(await original<object>()),
  // Getters, so that each read sees what `build` holds at that time; a plain value would be fixed
  // when the mock is made.
  get STORE_BUILD() {
    return build.isStore;
  },
  get SUPPORT_EMAIL() {
    return build.email;
  },
}));

vi.mock('../../theme/pressable');

// The language is set to English because the tests find controls by their `en` texts. `build` is
// put back too, as it is shared by the whole file.
beforeEach(() => {
  vi.useFakeTimers();
  newPhone();
  screens.reset();
  sound.calls.length = 0;
  languagePreference.set('en');
  Object.assign(build, { isStore: true, email: 'help@example.org' });
});
// Unmounts while the timers are still fake, so that effects clean up with the same clock they
// started with.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const open = () =>
  render(
    <I18nProvider>
      <SettingsScreen />
    </I18nProvider>,
  );
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
const flip = (name: string) => fireEvent.click(screen.getByRole('switch', { name }));

test('a screen reader hears what each choice is about, and the volume as it is shown', () => {
  open();
  const chosen = [en.language, en.appearance].map(name => {
    const group = within(screen.getByRole('group', { name }));
    return group.getByRole('button', { pressed: true }).textContent;
  });
  expect(chosen).toEqual(['English', 'System']);
  // A new phone has the volume at 0.8: level 8 of 10, shown as 80%.
  expect(screen.getByRole('slider').getAttribute('aria-valuetext')).toBe('80%');
});

test('a change holds at once and after a restart', () => {
  open();
  press(en.darkAppearance);
  press(en.buildings3dPhone);
  press('+20');
  flip(en.cameraSetting);
  flip(en.wheelYawSetting);
  // Must come after the yaw switch has been flipped, as turning the wheel speed off takes that
  // switch away.
  flip(en.wheelSpeedSetting);
  expect(screen.queryByText(en.wheelYawSetting)).toBeNull();
  // The last of the changes, since the `en` names find nothing on a page in Ukrainian.
  press(en.ukrainianLanguage);
  screen.getByText(uk.settings);

  restartApp();
  // `limitChime` and `carReports` were never touched and must still be true, though the switch for
  // the reports was hidden.
  expect([
    getColorScheme(),
    loadMapPreferences(),
    loadSpeedPreferences(),
    languagePreference.get(),
    getRuntime().getDevSettings(),
  ]).toMatchObject([
    'dark',
    { buildings3d: 'phone' },
    { limitChime: true, cameras: false, marginKph: 20 },
    'uk',
    { wheelSpeed: false, wheelYaw: false, carReports: true },
  ]);
});

test('the volume follows the finger, and letting go is heard unless the voice is off', async () => {
  open();
  // Moves the slider through the levels, lets go at the last one and tells whether anything was
  // heard. An empty list lets go where the slider stands.
  const hear = async (levels: number[]) => {
    sound.calls.length = 0;
    act(() => {
      for (const level of levels) controls.slider!.onChange(level);
      controls.slider!.onRelease(levels.at(-1) ?? controls.slider!.value);
    });
    // The sample starts asynchronously, so the fake clock has to run a little before the calls are
    // looked at.
    await act(() => vi.advanceTimersByTimeAsync(100));
    return sound.calls.some(([call]) => call === 'play' || call === 'speak');
  };
  screen.getByText('80%');
  expect(await hear([])).toBe(true);
  // The last level counts: 6 of 10 is stored as 0.6.
  expect([await hear([7, 6]), loadVoiceVolume()]).toEqual([true, 0.6]);
  // Passing 3 on the way makes no sound, because a sample is played only on release, and that is
  // at 0.
  expect([await hear([3, 0]), loadVoiceVolume()]).toEqual([false, 0]);
  screen.getByText(en.voiceVolumeOffNote);
  expect(screen.queryByText(en.voiceMale)).toBeNull();
});

test('seven taps on the version unlock the developer tools of a store build', () => {
  const tap = (times: number) => {
    for (let i = 0; i < times; i++) fireEvent.click(screen.getByText(en.appVersion));
  };
  const { unmount } = open();
  // These four are lost with the unmount. Ten taps in all therefore don't unlock, and the seventh
  // of the second visit does.
  tap(4);
  unmount();
  open();
  tap(6);
  expect(isDeveloperUnlocked()).toBe(false);
  tap(1);
  expect(isDeveloperUnlocked()).toBe(true);
  screen.getByText(en.developerUnlocked);
});

test('letters to the developers say what runs here', () => {
  open();
  press(en.contactSupport);
  fireEvent.click(screen.getByRole('link', { name: en.wheelSpeedAskLink }));
  // `URL` reads a `mailto:` link too: the address becomes its pathname, and the subject and body
  // come back decoded.
  const letters = screens.calls.map(([, url]) => new URL(String(url)));
  expect(letters.map(({ pathname }) => pathname)).toEqual(['help@example.org', 'help@example.org']);
  expect(letters[0].searchParams.get('subject')).toMatch(/^Vurov 1\.0\.0 \(1\) · [0-9a-f]{8}$/);
  // The support button passes no body, so its link has no such parameter and gives null.
  expect(letters.map(({ searchParams }) => searchParams.get('body'))).toEqual([null, en.wheelSpeedAskBody]);
});

test('the car starts the app once the driver has chosen its device and allowed the location', async () => {
  const radio = { address: '00:11' };
  // Changed by the two fakes below, and read anew through `wakeDevices`, so the page sees a device
  // come and go.
  let devices: object[] = [];
  const added = vi.fn(async () => {
    devices = [radio];
    return radio;
  });
  const forgotten = vi.fn(() => {
    devices = [];
  });
  Object.assign(vehicleLink, {
    wakeSupported: () => true,
    wakeDevices: () => devices,
    addWakeDevice: added,
    forgetWakeDevice: forgotten,
  });
  // With the location refused, waking is still turned on, but the page must offer the button to
  // allow it.
  permissions.setReply('location', 'denied');
  open();
  await act(async () => flip(en.wakeAdd));
  await act(() => vi.advanceTimersByTimeAsync(0));
  // Null, because no adapter is known to the link in this test.
  expect(added).toHaveBeenCalledWith(null);
  // The device has no name, so its row is labelled with the address.
  screen.getByText('00:11');
  screen.getByText(en.wakeLocationNotAllowed);
  screen.getByRole('button', { name: en.wakeAllowLocation });
  await act(async () => flip(en.wakeAdd));
  expect(forgotten).toHaveBeenCalledWith('00:11');
  expect(screen.queryByText('00:11')).toBeNull();
  // `vehicleLink` is shared with the other tests, so the added functions are removed again.
  for (const name of ['wakeSupported', 'wakeDevices', 'addWakeDevice', 'forgetWakeDevice'])
    Reflect.deleteProperty(vehicleLink, name);
});

// The last: what was not stored would hold in the others.
test('on a full phone every change holds until the app ends, and the driver is told so once at a time', async () => {
  open();
  // From here on each write fails, while the values in memory still change.
  keyValue.failWrites(new PlatformError('space', 'full'));
  // The names follow the language on the page: after the first press it is Ukrainian, so English
  // is found by its `uk` name, and from then on the `en` names fit again.
  for (const name of [
    en.ukrainianLanguage,
    uk.englishLanguage,
    en.darkAppearance,
    en.buildings3dPhone,
    '+20',
  ]) {
    press(name);
    // Lets the failed write settle before the next press.
    await act(async () => {});
  }
  flip(en.cameraSetting);
  flip(en.wheelSpeedSetting);
  flip(en.fewerAnnouncements);
  await act(async () => {});
  // Eight changes failed, yet one alert stands. Its title is Ukrainian, because it was raised by
  // the first of them, after the page had changed its language.
  expect(dialogs.alerts).toMatchObject([{ title: uk.settingNotKept }]);
  dialogs.press('OK');
  // With the first alert closed, the next failure raises a new one, now in English.
  press(en.voiceMale);
  await act(async () => {});
  expect(dialogs.alerts).toMatchObject([{ title: en.settingNotKept }]);
  dialogs.press('OK');
});
