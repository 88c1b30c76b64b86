// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider, type Translate } from '../../i18n/provider';
import { en } from '../../i18n/strings';
import { fake as device } from '../../platform/device.memory';
import { type PositionShare, fake as sharing } from '../../platform/modules/positionShare.memory';
import { fake as screens } from '../../platform/screens.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { newPhone } from '../../services/runtime/testing/emulatedDevice';
import { NavigatorsScreen } from './NavigatorsScreen';
import { shareStatus } from './shareStatus';

vi.mock('../../theme/pressable');

beforeEach(() => {
  vi.useFakeTimers();
  newPhone();
  for (const twin of [device, screens]) twin.reset();
  languagePreference.set('en');
});
afterEach(() => {
  cleanup();
  sharing.set(null);
  vi.useRealTimers();
});

const open = () =>
  render(
    <I18nProvider>
      <NavigatorsScreen />
    </I18nProvider>,
  );
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

const t: Translate = key => en[key];
const quiet = { hold: null, error: null, last: null };
const lastFix = { atMs: 1000, accuracyM: 12.4 };

test.each([
  [{ ...quiet, state: 'off' }, undefined, undefined],
  [{ ...quiet, state: 'unavailable' }, en.navShareStatusUnavailable, undefined],
  [{ ...quiet, state: 'holding', hold: 'manual' }, en.navShareStatusWaiting, undefined],
  [{ ...quiet, state: 'holding', hold: 'uncertain' }, en.navShareStatusUncertain, 'warn'],
  [{ ...quiet, state: 'sharing', last: lastFix }, 'Sharing: 12 m accuracy radius, updated 4 s ago.', 'ok'],
  [{ ...quiet, state: 'failed' }, "Couldn't share the position: ", 'warn'],
] as const)('%o reads "%s"', (snapshot, text, tone) => {
  const status = shareStatus(snapshot, { nowMs: 4600, isBrowser: false, t });
  expect([status?.text, status?.tone]).toEqual([text, tone]);
});

test('leads through the phone’s settings, and sees on the way back what was done there', async () => {
  const setup = {
    developerOptions: false,
    mockLocationApp: false,
    playServices: true,
    navigators: ['com.waze'],
  };
  const openApp = vi.fn();
  const module = {
    setup: () => ({ ...setup }),
    openApp,
    addListener: () => ({ remove() {} }),
    stop: async () => {},
  };
  sharing.set(module as unknown as PositionShare);
  const opened: string[] = [];
  screens.setStartActivity(async ({ action }) => {
    opened.push(action);
    setup.developerOptions = true;
    if (opened.length > 1) throw new Error('closed');
  });
  open();
  await act(async () => fireEvent.click(screen.getByRole('switch')));
  expect(getRuntime().getDevSettings().positionShare).toBe(true);
  screen.getByText(en.navShareStatusSetup);
  await press(en.navShareOpenDeveloper);
  expect(opened).toEqual([]);
  await press(en.navShareOpenAbout);
  expect(screen.queryByText(en.navShareOpenAbout)).toBeNull();
  setup.mockLocationApp = true;
  await press(en.navShareOpenDeveloper);
  expect(opened).toEqual([
    'android.settings.DEVICE_INFO_SETTINGS',
    'android.settings.APPLICATION_DEVELOPMENT_SETTINGS',
  ]);
  screen.getByText(en.navShareStatusReady);
  await press(en.navShareOpenWaze);
  expect([openApp.mock.calls, screen.queryByText(en.navShareOpenMaps)]).toEqual([[['com.waze']], null]);
});

test('while sharing, tells whether other apps get the position', async () => {
  const { share } = getRuntime();
  const snapshot = { ...share.getSnapshot(), state: 'sharing' as const, last: lastFix };
  vi.spyOn(share, 'getSnapshot').mockReturnValue(snapshot);
  const verify = vi.spyOn(share, 'verify').mockResolvedValueOnce('other').mockResolvedValueOnce('ok');
  open();
  await press(en.navShareCheck);
  screen.getByText(en.navShareCheckOther);
  await press(en.navShareCheck);
  screen.getByText(en.navShareCheckOk);
  expect(verify).toHaveBeenCalledTimes(2);
});

test('a browser says what it can’t do, and asks for no update', () => {
  device.setPlatform('web');
  open();
  screen.getByText(en.navShareStatusBrowser);
  expect(screen.queryByText(en.navShareStepsTitle)).toBeNull();
});
