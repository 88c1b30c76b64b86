import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkState } from '../../vehicle/link/linkSnapshot';
import type { LatestBuild, OwnBuild } from './appBuild';

/*
 * What the app does about updates: functions of their arguments alone, which screens use too.
 */

/** A newer release of the region that the driver uses. */
export interface MapUpdate {
  region: string;
  /** By language. */
  name: { uk: string; en: string };
  osmDate: string;
  /** Names the region's files; another release has another name. */
  release: string;
  /** Bytes to be downloaded. */
  bytes: number;
}

/** "dot": only the menu hints at it. */
export type MapAction = 'none' | 'auto' | 'prompt' | 'dot';

export interface UpdateFound {
  native: LatestBuild | null;
  /** The id of a script update that waits for a restart. */
  js: string | null;
  map: MapUpdate | null;
  mapAction: MapAction;
  /** The app store has a newer build. */
  testFlight: boolean;
}

/** The largest map that comes without a question. */
export const AUTO_MAP_BYTES = 300_000_000;
/** "Later" means in three days. */
export const SNOOZE_MS = 259_200_000;
export const MOVING_MPS = 2;
/** The driver may only have looked something up elsewhere. */
export const RELOAD_BACKGROUND_MS = 5000;

const BUSY_LINKS: ReadonlySet<LinkState> = new Set([
  'connecting',
  'probing',
  'initializing',
  'standby',
  'polling',
]);

/** The record when it is an update for this install. What runs the same scripts brings nothing new. */
export function nativeUpdate(latest: LatestBuild | null, own: OwnBuild): LatestBuild | null {
  if (!latest || !own.release || own.build === null) return null;
  return latest.build > own.build && latest.runtime !== own.runtime ? latest : null;
}

export function mapAction(
  map: MapUpdate | null,
  unmetered: boolean,
  skippedRelease: string | null,
): MapAction {
  if (!map || map.release === skippedRelease) return 'none';
  if (!unmetered) return 'dot';
  return map.bytes <= AUTO_MAP_BYTES ? 'auto' : 'prompt';
}

/** Updates are offered in this order. */
const PROMPT_KINDS = ['native', 'js', 'store', 'map'] as const;
export type PromptKind = (typeof PROMPT_KINDS)[number];

/** Names one prompt for good, so that a newer update asks again. Null: there is nothing to ask. */
export function promptKey(kind: PromptKind, found: UpdateFound): string | null {
  const { native, js, map } = found;
  switch (kind) {
    case 'native':
      return native && `native:${native.build}`;
    case 'js':
      return js && `js:${js}`;
    case 'store':
      return found.testFlight ? 'store' : null;
    case 'map':
      return map && found.mapAction === 'prompt' ? `map:${map.region}:${map.release}` : null;
  }
}

export interface PromptMoment {
  /** Nothing may interrupt the driver now. */
  busy: boolean;
  /** UTC ms, like the times in `snoozed`. */
  now: number;
  snoozed: Readonly<Record<string, number>>;
  shown: ReadonlySet<string>;
}

export function nextPrompt(
  found: UpdateFound,
  { busy, now, snoozed, shown }: PromptMoment,
): { kind: PromptKind; key: string } | null {
  if (busy) return null;
  // One for longer than "later" means was put off while the phone's clock was wrong.
  const isSnoozed = (key: string) => snoozed[key] > now && snoozed[key] <= now + SNOOZE_MS;
  for (const kind of PROMPT_KINDS) {
    const key = promptKey(kind, found);
    if (key && !shown.has(key) && !isSnoozed(key)) return { kind, key };
  }
  return null;
}

/** Where a dot hints at something new. */
export interface UpdateBadges {
  app: boolean;
  maps: boolean;
  any: boolean;
}

export function badges({ native, js, map, mapAction, testFlight }: UpdateFound): UpdateBadges {
  const app = native !== null || js !== null || testFlight;
  const maps = map !== null && (mapAction === 'prompt' || mapAction === 'dot');
  return { app, maps, any: app || maps };
}

/** What to do about the system's notice: each build is announced once, and a notice without a build goes away. */
export function updateNotice(
  native: LatestBuild | null,
  noticedBuild: number | null,
): { show: number | null; cancel: boolean } {
  if (!native) return { show: null, cancel: noticedBuild !== null };
  return { show: native.build === noticedBuild ? null : native.build, cancel: false };
}

export interface ReloadFacts {
  jsPending: boolean;
  /** UTC ms; null in front. */
  backgroundSinceMs: number | null;
  now: number;
  recorder: RecorderSnapshot['state'];
  route: boolean;
  carScreen: boolean;
  link: LinkState;
  /** An adapter's maker has the adapter: the app that starts anew would take it back. */
  isHeldForUpdater: boolean;
  speedMps: number;
  downloading: boolean;
}

/** Why the app can't restart into a script update just now; null: it can. */
export function reloadBlocker(facts: ReloadFacts): string | null {
  const { backgroundSinceMs, recorder, link, speedMps } = facts;
  if (!facts.jsPending) return 'no update';
  if (backgroundSinceMs === null || facts.now - backgroundSinceMs < RELOAD_BACKGROUND_MS) return 'in front';
  if (recorder !== 'idle') return `trip ${recorder}`;
  if (facts.route) return 'route';
  if (facts.carScreen) return 'car screen';
  if (BUSY_LINKS.has(link)) return `adapter ${link}`;
  if (facts.isHeldForUpdater) return 'adapter updater';
  if (speedMps > MOVING_MPS) return 'moving';
  return facts.downloading ? 'download' : null;
}
