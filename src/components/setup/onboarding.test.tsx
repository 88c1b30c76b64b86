// @vitest-environment happy-dom
import { act, cleanup, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import { vehicleLink } from '../../platform/modules/vehicleLink.memory';
import { location } from '../../platform/permissions.memory';
import { fake as screens } from '../../platform/screens.memory';
import { isOnboardingDone, isWakeOffered } from '../../services/settings/preferences';
import { newDrawingPhone, openScreen, pass, press } from '../testing/drawnScreen';
import { OnboardingScreen } from './OnboardingScreen';

vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
  for (const name of ['wakeSupported', 'addWakeDevice']) Reflect.deleteProperty(vehicleLink, name);
});

test('leads on past a location question that nobody answers, to the end', async () => {
  vi.spyOn(location, 'request').mockReturnValue(new Promise(() => {}));
  await openScreen(OnboardingScreen);
  await press(en.obWelcomeCta);
  await press(en.continue);
  await pass(19_000);
  screen.getByText(en.obLocationTitle);
  await pass(1000);
  screen.getByText(en.obCarTitle);
  await press(en.skipForNow);
  expect(isOnboardingDone()).toBe(false);
  await press(en.obDone);
  await press(en.obDone);
  expect([isOnboardingDone(), isWakeOffered()]).toEqual([true, true]);
  expect(screens.calls).toEqual([['back']]);
});

test('an answer after a step back does not jump ahead', async () => {
  vi.spyOn(location, 'request').mockReturnValue(new Promise(() => {}));
  await openScreen(OnboardingScreen);
  await press(en.obWelcomeCta);
  await press(en.continue);
  act(() => void screens.pressBack());
  await pass(20_000);
  screen.getByText(en.obWelcomeBody);
});

test('offers the start with the car alone, where the phone can do it', async () => {
  const picked = vi.fn(async () => null);
  Object.assign(vehicleLink, { wakeSupported: () => true, addWakeDevice: picked });
  await openScreen(OnboardingScreen, { only: 'wake' });
  expect(screen.queryByRole('progressbar')).toBeNull();
  await press(en.obWakeCta);
  expect([picked.mock.calls, screens.calls]).toEqual([[[null]], [['back']]]);
});

test('an answer after the driver has left closes no other screen', async () => {
  let answer = (_: null) => {};
  const picked = new Promise<null>(resolve => (answer = resolve));
  Object.assign(vehicleLink, { wakeSupported: () => true, addWakeDevice: () => picked });
  const view = await openScreen(OnboardingScreen, { only: 'wake' });
  await press(en.obWakeCta);
  view.unmount();
  answer(null);
  await pass(0);
  expect(screens.calls).toEqual([]);
});
