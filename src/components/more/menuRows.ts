/*
 * Turns a snapshot of facts about the app into the rows of the menu. `menuRows` passes the same
 * facts to one builder per row, and each builder picks out the part it needs. Nothing is stored or
 * fetched here, so new facts need a new call. Within a builder the first condition that holds
 * decides the text, so the order of the checks is a ranking of messages.
 */
import { LANGUAGES, type Language } from '../../i18n/languages';
import type { Translate } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import { fmtBytes } from '../../i18n/valueTexts';
import type { IconName } from '../../platform/symbolIcon';
import type { MapDownload } from '../../services/offline-map/downloadJob';
import type { ShareSnapshot, ShareState } from '../../services/sharing/positionShareService';
import type { UpdateFound } from '../../services/updates/updateRules';
import type { ToneName } from '../../theme/palette';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import { AVAILABLE_LESSONS } from '../guide/lessonCatalog';

/** One page of the menu, with how things stand there. */
export interface MenuRow {
  path: string;
  icon: IconName;
  /**
   * Still a key that the caller has to translate, whereas `state` is finished text.
   */
  label: TextKey;
  state: string;
  tone?: ToneName | 'accent';
  /** Something new waits there. */
  badge?: boolean;
}

export interface MenuFacts {
  lessonsDone: ReadonlySet<string>;
  activeMap: string | null;
  /**
   * Of the phases only "waiting" changes the row; with the others the row depends on `badges` and
   * `activeMap`.
   */
  mapDownload: Pick<MapDownload, 'phase'> | null;
  badges: { app: boolean; maps: boolean };
  found: Pick<UpdateFound, 'native' | 'js'>;
  /** Why the last look for updates failed. */
  checkError: string | null;
  share: Pick<ShareSnapshot, 'state' | 'enabled'>;
  language: Language;
  isDark: boolean;
  recorder: Pick<RecorderSnapshot, 'state' | 'trips' | 'current'>;
  hasDeveloperTools: boolean;
}

/** The rows in their two groups. */
export function menuRows(facts: MenuFacts, t: Translate): MenuRow[][] {
  const look = t(facts.isDark ? 'darkAppearance' : 'lightAppearance');
  const settings = `${t(LANGUAGES[facts.language].label)} · ${look}`;
  const developer: MenuRow = {
    path: '/more/developer',
    icon: 'tune',
    label: 'developer',
    state: t('developerSub'),
  };
  // The recorder stands in the second group even without developer tools, so neither group is ever
  // empty.
  return [
    [
      guideRow(facts, t),
      mapsRow(facts, t),
      appUpdateRow(facts, t),
      shareRow(facts, t),
      { path: '/more/settings', icon: 'settings', label: 'settings', state: settings },
    ],
    [recorderRow(facts, t), ...(facts.hasDeveloperTools ? [developer] : [])],
  ];
}

function guideRow({ lessonsDone }: MenuFacts, t: Translate): MenuRow {
  const row = { path: '/guide', icon: 'menu_book', label: 'guideTitle' } as const;
  // Counts over the catalogue and not over the set, so ids that the catalogue lacks are ignored
  // and `done` cannot exceed the total.
  const done = AVAILABLE_LESSONS.filter(({ id }) => lessonsDone.has(id)).length;
  if (done === 0) return { ...row, state: t('guideMoreStart'), tone: 'accent' };
  return { ...row, state: fill(t('guideProgress'), { done, total: AVAILABLE_LESSONS.length }) };
}

function mapsRow({ badges, activeMap, mapDownload }: MenuFacts, t: Translate): MenuRow {
  const row = { path: '/more/downloads', icon: 'map', label: 'downloads', badge: badges.maps } as const;
  // A new map outranks a waiting download, which outranks a map ready for use. Put the last check
  // first and an active map would hide both messages.
  if (badges.maps) return { ...row, state: t('updateAvailable'), tone: 'bad' };
  if (mapDownload?.phase === 'waiting') return { ...row, state: t('mapUpdateWaiting') };
  if (activeMap !== null) return { ...row, state: t('readyOffline'), tone: 'ok' };
  return { ...row, state: t('notDownloaded') };
}

function appUpdateRow({ badges, found, checkError }: MenuFacts, t: Translate): MenuRow {
  const row = { path: '/more/update', icon: 'system_update', label: 'appUpdate', badge: badges.app } as const;
  // A failed check is told only when no update was found; one found earlier still counts.
  const otherwise = checkError === null ? 'appUpdateUpToDate' : 'appUpdateUnchecked';
  const state = found.native ? 'appUpdateAvailable' : found.js ? 'appUpdateReady' : otherwise;
  // The tone follows the badge and not `found`, so an update found without a badge is named but
  // not coloured.
  return { ...row, state: t(state), tone: badges.app ? 'bad' : undefined };
}

/**
 * States not listed here give no tone, and their row stays plain.
 */
const SHARE_TONES: Partial<Record<ShareState, ToneName>> = {
  sharing: 'ok',
  holding: 'ok',
  starting: 'ok',
  setup: 'warn',
  failed: 'warn',
};

function shareRow({ share: { state, enabled } }: MenuFacts, t: Translate): MenuRow {
  const row = { path: '/more/navigators', icon: 'navigation', label: 'navShareTitle' } as const;
  // The states for sharing, setup and failure speak for themselves whatever `enabled` says. The
  // rest, such as "holding" or "starting", read as ready when sharing is enabled and as off when
  // it is not.
  const words = (): TextKey => {
    if (state === 'sharing') return 'navShareMoreSharing';
    if (state === 'setup' || state === 'failed') return 'navShareMoreSetup';
    return enabled && state !== 'unavailable' ? 'navShareMoreReady' : 'navShareMoreOff';
  };
  return { ...row, state: t(words()), tone: SHARE_TONES[state] };
}

/**
 * While recording, the row tells just that. Otherwise it sums the trips, taking the size of the
 * current one from `current`: 512 and 1024 bytes give 1536, shown as 1.5 KB. With no current trip
 * the ids never match and the listed sizes count.
 */
function recorderRow({ recorder: { state, trips, current } }: MenuFacts, t: Translate): MenuRow {
  const row = { path: '/more/recorder', icon: 'radio_button_checked', label: 'tripRecorder' } as const;
  if (state === 'recording') return { ...row, state: t('recording'), tone: 'bad' };
  // The list knows the size of the trip being written only when it has ended.
  const bytes = trips.reduce((sum, trip) => sum + (trip.id === current?.id ? current.bytes : trip.bytes), 0);
  return { ...row, state: fill(t('tripLogsSummary'), { n: trips.length, size: fmtBytes(bytes) }) };
}
