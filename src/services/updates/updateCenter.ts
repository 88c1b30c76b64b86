import { stringsNow } from '../../i18n/provider';
import { getAppState, onAppState } from '../../platform/appState';
import { device } from '../../platform/device';
import type { Unsubscribe } from '../../platform/errors';
import { appNotice } from '../../platform/modules/appNotice';
import type { Observable } from '../../platform/observable';
import { notifications } from '../../platform/permissions';
import { reports } from '../../platform/reports';
import { updates } from '../../platform/updates';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/snapshot';
import {
  currentDownloadNetwork,
  isUnmetered,
  onDownloadNetwork,
  onNetworkChange,
} from '../offline-map/downloadNetwork';
import { setInstallGate } from '../offline-map/installedRegions';
import { setDownloadNetwork } from '../offline-map/mapDownload';
import { getMapPacks, loadCatalog, subscribeMapPacks } from '../offline-map/mapPackStore';
import type { ShownPosition } from '../position/shownPosition';
import type { Source } from '../source';
import { clearDownloads, fetchLatestBuild, nativeBuildReady, ownBuild } from './appBuild';
import { refreshMap } from './mapUpdates';
import {
  MOVING_MPS,
  nativeUpdate,
  RELOAD_BACKGROUND_MS,
  reloadBlocker,
  SNOOZE_MS,
  updateNotice,
} from './updateRules';
import { getUpdateCenter, setUpdateCenter, storedUpdates, storeUpdates } from './updateState';

const FIRST_CHECK_MS = 5000;
const FETCH_LIMIT_MS = 15_000;
const RESUME_CHECK_EVERY_MS = 1_800_000;
const CATALOG_EVERY_MS = 21_600_000;
/** A later timer was held back with the whole app, which may be coming to the front just now. */
const TIMER_SLACK_MS = 5000;
/** Android asks before it shows notices from this API level on. */
const NOTICES_NEED_PERMISSION = 33;
const NOTICE_LINK = 'vurov://more/update';
const FEATURE = { tags: { feature: 'app-update' } };

/** What must not be disturbed by an update. */
export interface UpdateActivity {
  recorder: Source<Pick<RecorderSnapshot, 'state'>>;
  /** Null without a route. */
  routes: Source<object | null>;
  link: Source<Pick<LinkSnapshot, 'link'>>;
  position: Pick<Source<Pick<ShownPosition, 'speedMps'> | null>, 'getSnapshot'>;
  /** The car's screen shows the app. */
  carScreen: Pick<Observable<boolean>, 'get' | 'subscribe'>;
}

let activity: UpdateActivity | null = null;
let backgroundSinceMs: number | null = null;
let backgroundTimer: ReturnType<typeof setTimeout> | undefined;
let reloading = false;
/** The app is in the background only because the system's question lies above it. */
let asking = false;

/** Looks for updates from now on. Later calls do nothing. */
export function startUpdateCenter(watched: UpdateActivity): void {
  if (activity) return;
  activity = watched;
  const { recorder, routes, link, carScreen } = watched;
  clearDownloads();
  setInstallGate({
    allowed: () => !isDriving(watched),
    subscribe: listener => subscribeAll([recorder, routes], listener),
  });
  subscribeAll([recorder, routes, link, carScreen], considerReload);
  followMapPacks();
  setDownloadNetwork({ current: currentDownloadNetwork, subscribe: onDownloadNetwork });
  onNetworkChange(unmetered => {
    if (unmetered === getUpdateCenter().unmetered) return;
    setUpdateCenter({ unmetered });
    refreshMap({ start: unmetered });
  });
  onAppState(followAppState);
  setTimeout(() => void checkForUpdates('launch'), FIRST_CHECK_MS);
}

export async function checkForUpdates(reason: 'launch' | 'resume' | 'manual'): Promise<void> {
  if (getUpdateCenter().checking) return;
  setUpdateCenter({ checking: true });
  const unmetered = await isUnmetered().catch(() => false);
  const { lastCheck } = getUpdateCenter();
  const isDue = lastCheck === null || Date.now() - lastCheck >= RESUME_CHECK_EVERY_MS;
  if (reason === 'resume' && !(unmetered && isDue)) {
    setUpdateCenter({ unmetered, checking: false });
    return;
  }
  setUpdateCenter({ unmetered, checkError: null });

  const errors: (string | null)[] = [await failureOf(checkBuild)];
  if (reason !== 'launch') errors.push(await failureOf(checkScript));
  if (reason === 'manual' || Date.now() - storedUpdates().lastCatalogCheck > CATALOG_EVERY_MS) {
    if (await loadCatalog()) storeUpdates({ lastCatalogCheck: Date.now() });
    else errors.push(getMapPacks().catalogError);
  }
  errors.push(await failureOf(async () => refreshMap({ start: true })));
  const checkError = errors.find(error => error !== null) ?? null;
  setUpdateCenter({ checking: false, lastCheck: Date.now(), checkError });
}

/** The prompts that the driver has put off, and until when. */
export function getSnoozed(): Record<string, number> {
  return storedUpdates().snoozed;
}

export function snooze(key: string): void {
  const now = Date.now();
  const waiting = Object.entries(getSnoozed()).filter(([, until]) => until > now);
  storeUpdates({ snoozed: { ...Object.fromEntries(waiting), [key]: now + SNOOZE_MS } });
}

/** The downloaded script update that waits for a restart; null for both when there is none. */
export function setJsReady(id: string | null, message: string | null): void {
  const { found, jsMessage } = getUpdateCenter();
  if (found.js === id && jsMessage === message) return;
  setUpdateCenter({ found: { ...found, js: id }, jsMessage: message });
}

/** For the head of every trip file. */
export function waitingUpdateInfo(): { upd_build: string; upd_js: string } {
  return { upd_build: storedUpdates().waitingBuild ?? '', upd_js: getUpdateCenter().found.js ?? '' };
}

async function failureOf(step: () => Promise<void>): Promise<string | null> {
  try {
    await step();
    return null;
  } catch (error) {
    return (error as Error).message;
  }
}

async function checkBuild(): Promise<void> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), FETCH_LIMIT_MS);
  const latest = await fetchLatestBuild(limit.signal).finally(() => clearTimeout(timer));
  await nativeBuildReady;
  const native = nativeUpdate(latest, ownBuild());
  setUpdateCenter({ latest, found: { ...getUpdateCenter().found, native } });
  storeUpdates({ waitingBuild: native && `${native.build} ${native.date?.slice(0, 10) ?? ''}`.trim() });
  void notifyNativeUpdate();
}

async function checkScript(): Promise<void> {
  if (updates.enabled && (await updates.check())) await updates.fetch();
}

async function notifyNativeUpdate(): Promise<void> {
  if (!appNotice) return;
  try {
    const { show, cancel } = updateNotice(getUpdateCenter().found.native, storedUpdates().noticedBuild);
    if (cancel) {
      appNotice.cancelUpdateNotice();
      storeUpdates({ noticedBuild: null });
    }
    if (show === null) return;
    await askForNotices();
    const { updateNoticeTitle, updateNoticeText, updateNoticeChannel } = stringsNow();
    if (appNotice.showUpdateNotice(updateNoticeTitle, updateNoticeText, updateNoticeChannel, NOTICE_LINK))
      storeUpdates({ noticedBuild: show });
  } catch (error) {
    reports.exception(error, FEATURE);
  }
}

/** Once per install, and never while the car moves. */
async function askForNotices(): Promise<void> {
  if ((device.apiLevel ?? 0) < NOTICES_NEED_PERMISSION || storedUpdates().askedNotifications) return;
  const speedMps = activity?.position.getSnapshot()?.speedMps ?? 0;
  if (getAppState() !== 'active' || speedMps > MOVING_MPS) return;
  storeUpdates({ askedNotifications: true });
  asking = true;
  await notifications.request().catch(error => console.warn('notification permission', error));
  asking = false;
}

/** Their state changes with every downloaded block; only some of it matters here. */
function followMapPacks(): void {
  const facts = () => {
    const { installed, catalog, download } = getMapPacks();
    return [installed, catalog, download?.region, download?.phase];
  };
  let seen = facts();
  subscribeMapPacks(() => {
    const now = facts();
    if (now.every((fact, i) => fact === seen[i])) return;
    seen = now;
    refreshMap();
  });
}

function followAppState(state: 'active' | 'inactive' | 'background'): void {
  clearTimeout(backgroundTimer);
  if (state === 'active') {
    backgroundSinceMs = null;
    void checkForUpdates('resume');
  }
  if (state !== 'background') return;
  const sinceMs = Date.now();
  backgroundSinceMs = sinceMs;
  backgroundTimer = setTimeout(() => {
    if (Date.now() - sinceMs <= RELOAD_BACKGROUND_MS + TIMER_SLACK_MS) considerReload();
  }, RELOAD_BACKGROUND_MS);
}

/** Restarts into a waiting script update as soon as nobody would notice. */
function considerReload(): void {
  if (!activity || reloading || asking || getAppState() === 'active') return;
  const { found, download } = getUpdateCenter();
  const mapDownload = getMapPacks().download;
  const blocker = reloadBlocker({
    jsPending: found.js !== null,
    backgroundSinceMs,
    now: Date.now(),
    recorder: activity.recorder.getSnapshot().state,
    route: activity.routes.getSnapshot() !== null,
    carScreen: activity.carScreen.get(),
    link: activity.link.getSnapshot().link,
    speedMps: activity.position.getSnapshot()?.speedMps,
    downloading:
      download?.phase === 'downloading' || (mapDownload !== null && mapDownload.phase !== 'paused'),
  });
  if (blocker !== null) return;
  reloading = true;
  reports.breadcrumb({
    category: 'app-update',
    message: `restart into JS update ${found.js} in the background`,
  });
  updates.reload().catch(error => {
    reloading = false;
    reports.exception(error, FEATURE);
  });
}

function isDriving({ recorder, routes }: UpdateActivity): boolean {
  return recorder.getSnapshot().state === 'recording' || routes.getSnapshot() !== null;
}

function subscribeAll(sources: Pick<Source<unknown>, 'subscribe'>[], listener: () => void): Unsubscribe {
  const unsubscribers = sources.map(source => source.subscribe(listener));
  return () => {
    for (const unsubscribe of unsubscribers) unsubscribe();
  };
}
