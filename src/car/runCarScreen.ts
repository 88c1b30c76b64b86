/*
 * Runs the app on a car's screen: for Android Auto as a task, for CarPlay when the car connects or
 * its map is shown. Both ways meet in one function that readies reports and voice, builds what the
 * session needs from the app's runtime and stores, waits for the session's end and then undoes the
 * preparation. The rest fits the app's services to the narrow shape that a session expects. Values
 * that change, such as the position, the language or the adapter's state, are read anew at each
 * call.
 */
import { findPlaces } from '../components/route/placeSearch';
import { citiesOf } from '../components/route/regionInUse';
import { type Language, localName } from '../i18n/languages';
import { formatDistance } from '../i18n/measures';
import { appStrings, subscribeAppLanguage } from '../i18n/provider';
import type { LatLon } from '../nav/geo/frame';
import { haversineM } from '../nav/geo/geodesy';
import type { Place } from '../nav/search/place';
import { onAppState } from '../platform/appState';
import { every } from '../platform/every';
import { androidAuto, type CarScreen, carPlay } from '../platform/modules/carScreen';
import { reports } from '../platform/reports';
import { places } from '../providers/places';
import { speedAlerts } from '../providers/useSpeedAlerts';
import { adapterStatusOf } from '../services/navigation/adapterStatus';
import {
  heldRoute,
  holdRouteForGuide,
  onHeldRoute,
  takeHeldRoute,
} from '../services/navigation/routeWithoutAdapter';
import { installedRegion } from '../services/offline-map/installedMaps';
import { activeSearchIndex, getMapPacks, subscribeMapPacks } from '../services/offline-map/offlineMaps';
import { initSentry } from '../services/reports/crashReports';
import { type AppRuntime, getRuntime } from '../services/runtime/appRuntime';
import { tryAutoConnect } from '../services/runtime/autoConnect';
import { hushVoice, setVoiceAsGuidance, setVoiceNote } from '../services/voice/voice';
import { VoiceGuide } from '../services/voice/voiceGuide';
import {
  applyVoiceSettings,
  loadVoiceMuted,
  loadVoiceVolume,
  saveVoiceMuted,
  subscribeVoiceMuted,
  subscribeVoiceVolume,
} from '../services/voice/voiceSettings';
import { runCarSession } from './carSession';
import type { CarSessionDeps } from './carSessionDeps';
import { TestDrive } from './testDrive';

/** The name under which the system starts a session. */
export const CAR_SESSION_TASK = 'ZelCarSession';

interface CarPath {
  /** The car's system in the trip log. */
  name: string;
  /** The car's system in reports. */
  feature: string;
  /** The driver can't reach the phone. */
  phoneFree: boolean;
}

/**
 * The name begins the session's notes and the feature tags its reports, so both tell the two
 * systems apart.
 */
const ANDROID_AUTO: CarPath = { name: 'android auto', feature: 'android-auto', phoneFree: false };
const CARPLAY: CarPath = { name: 'carplay', feature: 'carplay', phoneFree: true };

/** A house this near names the street. */
const STREET_REACH_M = 60;

/**
 * True from just before a session starts until its promise settles, so that a second connection in
 * between, or the map being shown, starts nothing.
 */
let isCarPlayRunning = false;

/** Lasts as long as the car shows the app. */
export async function carSessionTask(): Promise<void> {
  // The promise lasts as long as the session, and so does the task; without the module it resolves
  // at once.
  if (androidAuto) await runCarScreen(androidAuto, ANDROID_AUTO);
}

/** Starts a session each time the car connects. */
export function listenForCarPlay(): void {
  // Listening alone would miss a car that connected earlier, so a start is also tried at once. If
  // both happen, the flag lets only one through.
  carPlay?.addListener('onConnect', startCarPlaySession);
  startCarPlaySession();
}

export function startCarPlaySession(): void {
  if (!carPlay || !isCarPlayWaiting()) return;
  // Set before the call, because runCarScreen runs on to its first await straight away, and
  // whatever asks for a session in that time must find it taken.
  isCarPlayRunning = true;
  runCarScreen(carPlay, CARPLAY)
    .catch(error => console.warn('the session on the car screen failed', error))
    .finally(() => {
      // Comes after the catch and runs for a failed session too; otherwise no later connection
      // could start one.
      isCarPlayRunning = false;
    });
}

/** For the car's map: it may be shown although nobody told of a connection. */
export function ensureCarPlaySession(): void {
  // Checked here as well as in startCarPlaySession, so that the note is written only when a
  // session is about to start.
  if (!isCarPlayWaiting()) return;
  getRuntime().recorder.note("carplay: no session was running with the car's map shown: started");
  startCarPlaySession();
}

function isCarPlayWaiting(): boolean {
  // Without the module the answer is undefined, which counts as not connected.
  return !isCarPlayRunning && (carPlay?.isConnected() ?? false);
}

/** Readies the app for a car's screen, and leads there until it goes away. */
async function runCarScreen(native: CarScreen, path: CarPath): Promise<void> {
  initSentry();
  reports.setTags({ car_screen: path.feature });
  reports.pauseHangTracking();
  // Getting the runtime and building the dependencies belong inside too: if they throw, the tag is
  // still reset and hang tracking resumed.
  try {
    const runtime = getRuntime();
    setVoiceNote(text => runtime.recorder.note(text));
    applyVoiceSettings();
    setVoiceAsGuidance(true);
    // The await matters: if the promise were returned without it, the finally block would run
    // while the session still goes on.
    await runCarSession(sessionDeps(native, path, runtime));
  } finally {
    setVoiceAsGuidance(false);
    reports.setTags({ car_screen: 'none' });
    reports.resumeHangTracking();
  }
}

function sessionDeps(
  native: CarScreen,
  { name, feature, phoneFree }: CarPath,
  runtime: AppRuntime,
): CarSessionDeps {
  const { routes, position, link, recorder } = runtime;
  const note = (text: string) => recorder.note(text);
  return {
    name,
    phoneFree,
    native,
    routes,
    places,
    held: { get: heldRoute, hold: holdRouteForGuide, take: takeHeldRoute, subscribe: onHeldRoute },
    map: { installed: () => getMapPacks().installed.active !== null, subscribe: subscribeMapPacks },
    // Both must hold: the developer setting is on and the adapter's status is anything but "on".
    // As it is read at each call, a destination no longer has to wait once the adapter is on.
    withoutAdapter: () => runtime.getDevSettings().phoneOnly && adapterStatusOf(link.getSnapshot()) !== 'on',
    positionSet() {
      // A position set by hand counts whatever its trust. With no position at all both checks are
      // false.
      const shown = position.getSnapshot();
      return shown?.manual !== undefined || shown?.trust === 'TRUSTED';
    },
    strings: appStrings,
    subscribeLanguage: subscribeAppLanguage,
    // Passes on only the change to "active"; the listener isn't called for other states.
    subscribePhoneInFront: listener => onAppState(state => state === 'active' && listener()),
    voice: voiceOf(new VoiceGuide(note)),
    speedMps: () => position.getSnapshot()?.speedMps,
    speed: speedAlerts(),
    find: text => find(text, position.getSnapshot()),
    testDrive: new TestDrive({
      routes,
      show: pose => position.setTestDrive(pose),
      every,
      nowMs: Date.now,
      note,
    }),
    streetAt,
    away(place) {
      const shown = position.getSnapshot();
      // Null while the position is unknown, so that no distance is made up.
      return shown && formatDistance(haversineM(shown, place), appStrings().language);
    },
    located: async () => (await position.getPermission()).granted,
    retryLocation: () => position.retryCapture(),
    setCarScreen: runtime.setCarScreen,
    connect: tryAutoConnect,
    note,
    // This tag goes with the one message, while car_screen stays set until the session ends.
    report: text => reports.message(text, { level: 'warning', tags: { feature } }),
    every,
  };
}

/**
 * Joins a guide made for one session with the voice settings of the whole app. Muting in the car
 * goes through the app's own setting, so the two can't differ.
 */
function voiceOf(guide: VoiceGuide): CarSessionDeps['voice'] {
  return {
    muted: loadVoiceMuted,
    setMuted: saveVoiceMuted,
    volume: loadVoiceVolume,
    subscribe(listener) {
      // One listener hears of both the mute and the volume, and the function returned has to end
      // both, or one would outlive the session.
      const ends = [subscribeVoiceMuted(listener), subscribeVoiceVolume(listener)];
      return () => {
        for (const end of ends) end();
      };
    },
    // Called through the guide, because a bare guide.claim would get the object returned here as
    // its "this".
    claim: () => guide.claim(),
    update: (...heard) => guide.update(...heard),
    hush: hushVoice,
  };
}

function find(text: string, near: LatLon | null): Place[] {
  const { installed } = getMapPacks();
  // Null where no region is active; the search then has no bounds to go by.
  const bounds = installedRegion(installed, installed.active)?.bounds ?? null;
  const words = appStrings();
  // Only looked through where there is no index.
  const cities = citiesOf(null, bounds, words);
  return findPlaces(text, { index: activeSearchIndex(installed), bounds, near, cities, ...words });
}

function streetAt(point: LatLon, language: Language): string | null {
  try {
    // Without an index, or with no house within 60 m, this is undefined and the street null. A
    // caller therefore can't tell a lack of streets from a failed search, and has nothing to
    // catch.
    const house = activeSearchIndex()?.nearestAddress(point, STREET_REACH_M);
    return house ? localName(house, language) : null;
  } catch (error) {
    // A damaged search file costs the routes their names, not the driver the guidance.
    console.warn(`street name: ${(error as Error).message}`);
    return null;
  }
}
