/*
 * Checks the updater offer, the half-hour hold and the store links, with fake timers moving the
 * clock. The screens module is replaced by one that records each link and fails for the store
 * app's scheme, which forces the fallback to the web page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const opened: string[] = [];
vi.mock('../../platform/screens', () => ({
  openLink: async (url: string) => {
    opened.push(url);
    if (url.startsWith('market:')) throw new Error('no store app');
  },
}));

/**
 * Imported here so that the module gets the mocked openLink.
 */
const firmware = await import('./firmware');

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('offers the updater once for each adapter', () => {
  const adapter = { deviceId: 'ble:1', name: 'OBDLink CX' };
  expect(firmware.firmwareNoticeDue(adapter)).toBe('obdlink');
  firmware.markFirmwareAsked('ble:1');
  expect(firmware.firmwareNoticeDue(adapter)).toBeNull();
  expect(firmware.firmwareNoticeDue({ ...adapter, deviceId: 'ble:2' })).toBe('obdlink');
  firmware.resetFirmwareAsked();
  expect(firmware.firmwareNoticeDue(adapter)).toBe('obdlink');
});

test('keeps away from the adapter for half an hour', () => {
  firmware.holdForUpdater();
  vi.advanceTimersByTime(29 * 60_000);
  // The limit is 30 minutes: 29 are still inside it, and the 2 more below make 31.
  expect(firmware.isHeldForUpdater()).toBe(true);
  vi.advanceTimersByTime(2 * 60_000);
  expect(firmware.isHeldForUpdater()).toBe(false);
  firmware.holdForUpdater();
  // Nobody knows for how long, then.
  vi.setSystemTime(Date.now() - 86_400_000);
  // With the clock a day back, plain subtraction would give a negative time, below the limit, and
  // prolong the hold by a day. The hold counts as over instead.
  expect(firmware.isHeldForUpdater()).toBe(false);
  firmware.holdForUpdater();
  firmware.releaseUpdaterHold();
  expect(firmware.isHeldForUpdater()).toBe(false);
});

test("opens the store's web page where there is no store app", async () => {
  await firmware.openUpdaterStore('vgate');
  expect(opened).toEqual([
    'market://details?id=tm.vlinker.VgateFwUpdater',
    'https://play.google.com/store/apps/details?id=tm.vlinker.VgateFwUpdater',
  ]);
});
