import { elapsedMs } from '../../nav/speed/elapsed';
import { forgiving, kvStore } from '../../platform/kvStore';
import { observable } from '../../platform/observable';
import { isText } from '../../platform/records';
import { openLink } from '../../platform/screens';
import { type FirmwareUpdaterKind, firmwareUpdaterFor } from './profiles';

/** The maker's updater app is offered once per adapter, and the adapter left alone while it works. */

const store = forgiving(kvStore);
const ASKED_KEY = 'adapter-firmware-asked';
const HOLD_MS = 1_800_000;

const ANDROID_PACKAGES: Record<FirmwareUpdaterKind, string> = {
  obdlink: 'OCTech.Mobile.Applications.OBDLink',
  vgate: 'tm.vlinker.VgateFwUpdater',
};

/** In memory only: a restarted app must not keep away from the adapter for half an hour. */
const heldSinceMs = observable<number | null>(null);

/** The updater to offer for the connected adapter, or null. */
export function firmwareNoticeDue(adapter: {
  deviceId: string;
  name: string | null;
}): FirmwareUpdaterKind | null {
  const kind = firmwareUpdaterFor({ id: adapter.deviceId, name: adapter.name });
  return kind && !askedIds().includes(adapter.deviceId) ? kind : null;
}

export function markFirmwareAsked(deviceId: string): void {
  const asked = askedIds();
  if (!asked.includes(deviceId)) store.setJson(ASKED_KEY, [...asked, deviceId]);
}

export function resetFirmwareAsked(): void {
  store.setJson(ASKED_KEY, []);
}

export function holdForUpdater(): void {
  heldSinceMs.set(Date.now());
}

export function releaseUpdaterHold(): void {
  heldSinceMs.set(null);
}

export function isHeldForUpdater(): boolean {
  const sinceMs = heldSinceMs.get();
  return sinceMs !== null && elapsedMs(sinceMs, Date.now()) < HOLD_MS;
}

/** Opens the updater's page in the store app, or on the web where there is none. */
export async function openUpdaterStore(kind: FirmwareUpdaterKind): Promise<void> {
  const id = ANDROID_PACKAGES[kind];
  try {
    await openLink(`market://details?id=${id}`);
  } catch {
    await openLink(`https://play.google.com/store/apps/details?id=${id}`);
  }
}

function askedIds(): string[] {
  const asked = store.getJson<unknown>(ASKED_KEY);
  return Array.isArray(asked) ? asked.filter(isText) : [];
}
