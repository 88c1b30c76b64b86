// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { en } from '../../i18n/strings';
import { fake as device } from '../../platform/device.memory';
import { fake as screens } from '../../platform/screens.memory';
import { fake as script } from '../../platform/updates.memory';
import { offlineMaps } from '../../services/offline-map/offlineMaps';
import { newBuild } from '../../services/updates/testing/updatesApp';
import * as center from '../../services/updates/updateCenter';
import type { UpdateStore } from '../../services/updates/updateStore';
import { UpdateScreen } from './UpdateScreen';

/**
 * Vitest moves mock factories above the imports, so a plain constant would not exist yet when the
 * factory runs. The hoisted holder does, and the factory puts the store into it.
 */
const store = vi.hoisted(() => ({ current: null as unknown as UpdateStore }));
// The store and its hook are real, while the actions are mere spies. A press therefore changes
// nothing on the screen by itself; each test shows the next state through the store.
vi.mock('../../services/updates/updateCenter', async () => {
  const { UpdateStore } = await import('../../services/updates/updateStore');
  store.current = new UpdateStore();
  return {
    useUpdateCenter: store.current.useUpdateCenter,
    checkForUpdates: vi.fn(),
    cancelBuildDownload: vi.fn(),
    getBuild: vi.fn(async () => {}),
    openBuild: vi.fn(async () => {}),
  };
});

vi.mock('../../theme/pressable');

// One store serves the whole file, so its fields are put back by hand before each test. This needs
// no act, because the previous page is already unmounted. Clearing the mocks drops the counted
// calls, so that each test counts its own.
beforeEach(() => {
  for (const twin of [device, screens, script]) twin.reset();
  languagePreference.set('en');
  store.current.show({
    latest: null,
    checkError: null,
    checkErrorKind: null,
    lastCheck: null,
    download: null,
  });
  store.current.showFound({ native: null, js: null });
  vi.clearAllMocks();
});
afterEach(cleanup);

const open = () =>
  render(
    <I18nProvider>
      <UpdateScreen />
    </I18nProvider>,
  );
/**
 * The asynchronous act also waits for promises that the press sets off, such as opening the store
 * app.
 */
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const show = (change: Parameters<UpdateStore['show']>[0]) => act(() => store.current.show(change));
/**
 * Takes a record from the shared test build and adds a note; `change` comes last and overrides
 * both. The cast to never lets the result pass for whatever type the store expects.
 */
const offered = async (change = {}) =>
  ({ ...(await newBuild()).record, notes: ['Calmer turns'], ...change }) as never;

// The offered record is build 121, and the download must carry the same number to be shown beside
// it. A million bytes make one MB, so 30e6 reads 30.0 MB.
test('a newer build is brought, opened, and brought again after a failure', async () => {
  const native = await offered();
  store.current.showFound({ native });
  open();
  screen.getByText('New version: 1.1.0 (build 121)');
  screen.getByText('• Calmer turns');
  await press(en.appUpdateDownloadInstall);
  expect(center.getBuild).toHaveBeenCalledWith({ install: true });

  const download = { build: 121, phase: 'downloading', bytes: 30e6, total: 60e6 } as const;
  show({ download });
  screen.getByText('Downloading 30.0 MB / 60.0 MB');
  await press(en.cancel);
  expect(center.cancelBuildDownload).toHaveBeenCalled();
  show({ download: { ...download, phase: 'ready' } });
  await press(en.appUpdateInstall);
  expect(center.openBuild).toHaveBeenCalled();
  show({ download: { ...download, phase: 'failed', error: 'no connection' } });
  screen.getByText('no connection');
  // Of another build.
  show({ download: { ...download, build: 120 } });
  // The state just shown is a running download, but of build 120. The button for build 121 must
  // therefore be there instead of a progress bar.
  screen.getByRole('button', { name: en.appUpdateDownloadInstall });
});

// The waiting script also rules out the card that says the app is up to date.
test('a waiting script restarts the app at once', async () => {
  store.current.show({ jsMessage: 'Better maps' });
  store.current.showFound({ js: 'next' });
  open();
  screen.getByText('Better maps');
  expect(screen.queryByText(en.appUpdateUpToDate)).toBeNull();
  await press(en.appUpdateRestart);
  expect(script.calls).toEqual(['reload']);
});

// A `lastCheck` of 1 is the smallest time that still counts as a check. Its clock text depends on
// the time zone, so the pattern asks for a digit and no more. An error without a kind is shown
// raw, while the kind 'timeout' keeps the address in its message off the screen.
test('checks by hand, and says how they went', async () => {
  open();
  await press(en.appUpdateCheckNow);
  expect(center.checkForUpdates).toHaveBeenCalledWith('manual');
  show({ checking: true });
  screen.getByText(en.appUpdateChecking);
  show({ checking: false, checkError: 'HTTP 500', lastCheck: 1 });
  screen.getByText("Couldn't check: HTTP 500");
  screen.getByText(/^Checked at \d/);
  expect(screen.queryByText(en.appUpdateUpToDate)).toBeNull();
  show({ checkError: 'no answer: https://…', checkErrorKind: 'timeout' });
  screen.getByText("Couldn't check: no connection to the server");
  // The page reads its own build once when mounted, so it has to be mounted anew before the
  // changed setting can show.
  cleanup();
  script.setRunning({ enabled: false });
  open();
  screen.getByText(en.appUpdateOff);
  expect(screen.queryByText(en.appUpdateUpToDate)).toBeNull();
});

// The map store is the real one and is not reset before each test, so ending with no download also
// keeps the waiting map out of the next test.
test('a map that waits for the end of a drive is told beside an app that is up to date', () => {
  const download = { region: 'odesa', phase: 'waiting', bytes: 9, total: 9, auto: true } as const;
  open();
  act(() => offlineMaps.packs.showDownload({ download }));
  screen.getByText(en.appUpdateUpToDate);
  screen.getByText(`${en.downloads}: ${en.mapUpdateWaiting}`);
  act(() => offlineMaps.packs.showDownload({ download: null }));
  expect(screen.queryByText(new RegExp(en.mapUpdateWaiting))).toBeNull();
});

// Here `latest` is known but nothing newer was found, so there is no offer card. Sharing stays
// hidden until the store app fails to open, and then it fetches the build first, since no download
// is ready.
test('where the store app for side-loaded builds is missing, the build can be shared', async () => {
  device.setPlatform('ios');
  store.current.show({ latest: await offered({ platform: 'ios' }) });
  open();
  expect(screen.queryByText(en.appUpdateShareIpa)).toBeNull();
  await press(en.appUpdateOpenAltStore);
  screen.getByText(en.appUpdateNoAltStore);
  await press(en.appUpdateShareIpa);
  expect(center.getBuild).toHaveBeenCalledWith({ install: true });
});
