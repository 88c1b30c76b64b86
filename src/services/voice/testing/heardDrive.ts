import { basename } from 'node:path';
import { openRoads } from '../../../../bench/cityRoads';
import { LANGUAGES, type Language } from '../../../i18n/languages';
import type { TextKey } from '../../../i18n/strings';
import type { LatLon } from '../../../nav/geo/frame';
import { bearingRad } from '../../../nav/geo/geodesy';
import { CameraIndex } from '../../../nav/speed/cameras/cameraIndex';
import { Roadside } from '../../../nav/speed/roadside';
import { Emitter } from '../../../platform/emitter';
import { fake } from '../../../platform/sound.memory';
import type { ShownPosition } from '../../position/shownPosition';
import type { RouteSnapshot, RouteStop } from '../../routing/routeSnapshot';
import { RouteRig } from '../../routing/testing/routeRig';
import { SpeedAlerts } from '../../speed/speedAlerts';
import { cameraPhrase, recordedPhrases } from '../phrases';
import { hushVoice, playSpeedWarning, sayPhrases } from '../voice';
import { VoiceGuide } from '../voiceGuide';
import { clipSeconds } from './clipFiles';
import { Driver } from './driver';

const TICK_S = 0.2;

/** One clip as a passenger hears it. */
export interface Heard {
  /** The clip's id. */
  id: string;
  text: string;
  /** Seconds since the start. */
  atS: number;
  /** The route, counted from 0, and its maneuver that was next. */
  trip: number;
  maneuver: number;
  /** Metres to that maneuver when the clip began and when it ended; negative beyond it. */
  fromM: number;
  toM: number;
}

export interface HeardDrive {
  heard: Heard[];
  trips: { route: RouteSnapshot; driver: Driver }[];
  seconds: number;
}

/**
 * Drives through a city from place to place as the routes say, and writes down all that is heard. Halfway through
 * each stretch where the driver speeds, two cameras stand: one watches the driver's way, one the other.
 */
export async function heardDrive(
  roads: Uint8Array,
  language: Language,
  from: LatLon,
  places: readonly (LatLon & { stops?: RouteStop[] })[],
): Promise<HeardDrive> {
  const t = (key: TextKey) => LANGUAGES[language].texts[key];
  const rig = new RouteRig(roads);
  const startMs = rig.nowMs;
  const seconds = () => (rig.nowMs - startMs) / 1000;
  const drive: HeardDrive = { heard: [], trips: [], seconds: 0 };
  const listener = new Listener(
    drive,
    new Map(recordedPhrases(t, language).map(({ id, text }) => [id, text])),
  );

  let position: ShownPosition | null = null;
  const moved = new Emitter();
  const alerts = new SpeedAlerts({
    position: { getSnapshot: () => position, subscribe: moved.on },
    preferences: {
      getSnapshot: () => ({ limitChime: true, cameras: true, marginKph: 15 }),
      subscribe: () => () => {},
    },
    isUnsure: () => rig.snapshot?.guidance?.state === 'unsure',
    silent: () => false,
    note() {},
    chime: () => playSpeedWarning('', language),
    sayCamera: slowDown => sayPhrases([cameraPhrase(t, slowDown)], language),
    nowMs: () => rig.nowMs,
  });
  const guide = new VoiceGuide(
    () => {},
    () => rig.nowMs,
  );
  const speak = () => guide.update(rig.snapshot, position?.speedMps, false, t, language);
  const ends = [guide.claim(), alerts.retain(), rig.routes.subscribe(speak)];

  rig.show(from, { speedMps: 0 });
  for (const { stops, ...to } of places) {
    rig.routes.start(to, { stops });
    rig.wait(1);
    const route = rig.snapshot!;
    const driver = new Driver(route);
    drive.trips.push({ route, driver });
    const roadside = watchedRoads(roads, driver, drive.trips.length);
    while (rig.snapshot?.guidance?.state !== 'arrived' || listener.isHearing) {
      const limit = position?.speedLimit;
      driver.advance(TICK_S, limit && limit.kph / 3.6);
      rig.wait(TICK_S);
      const dot = {
        ...driver.place,
        speedMps: driver.speedMps,
        accuracyM: 8,
        source: 'gnss',
        trust: 'TRUSTED',
      } as const;
      position = { ...dot, timestamp: rig.nowMs, ...roadside.at(dot, rig.nowMs) };
      rig.show(dot, dot);
      moved.emit();
      await listener.listen(seconds(), driver.alongM, rig.snapshot!);
    }
  }
  for (const end of ends) end();
  return { ...drive, seconds: seconds() };
}

/** Lets clips sound as long as their files are, and writes them down. */
class Listener {
  private hearing: { entry: Heard; untilS: number; maneuverM: number } | null = null;

  constructor(
    private readonly drive: HeardDrive,
    private readonly texts: ReadonlyMap<string, string>,
  ) {
    fake.reset();
    hushVoice();
  }

  get isHearing(): boolean {
    return this.hearing !== null;
  }

  async listen(atS: number, alongM: number, { guidance, maneuvers }: RouteSnapshot): Promise<void> {
    if (this.hearing && atS >= this.hearing.untilS) {
      this.hearing.entry.toM = this.hearing.maneuverM - alongM;
      this.hearing = null;
      fake.finishClips();
    }
    // The queue goes on in steps of its own.
    await new Promise(setImmediate);
    const [clip, another] = fake.sounding();
    if (another) throw new Error(`${another} sounds over ${clip}`);
    if (!clip || this.hearing) return;
    const id = basename(String(clip), '.mp3');
    const maneuver = guidance!.nextIndex;
    const maneuverM = maneuvers![maneuver].atM;
    const fromM = maneuverM - alongM;
    const trip = this.drive.trips.length - 1;
    const entry = { id, text: this.texts.get(id) ?? '♪', atS, trip, maneuver, fromM, toM: fromM };
    this.hearing = { entry, untilS: atS + clipSeconds(clip), maneuverM };
    if (id !== 'lead-in') this.drive.heard.push(entry);
  }
}

function watchedRoads(bytes: Uint8Array, { line, speeding }: Driver, trip: number): Roadside {
  const middleM = speeding ? ((speeding.fromM + speeding.toM) / 2) * line.scale : 0;
  const at = line.pointAt(middleM);
  const bearing = bearingRad(line.pointAt(middleM - 5), line.pointAt(middleM + 5));
  const camera = (side: number) => ({
    ...at,
    id: 2 * trip + side,
    bearingRad: bearing + side * Math.PI,
    limitKph: 50,
    listed: true,
  });
  const index = new CameraIndex(speeding ? [camera(0), camera(1)] : []);
  return new Roadside({
    open: () => ({ key: 'city', graph: openRoads(bytes), close() {} }),
    activeKey: () => 'city',
    cameras: () => ({ key: String(trip), index }),
    note() {},
  });
}

/** When, how far before the next maneuver, and the words. */
export function transcript(heard: readonly Heard[]): string {
  const lines = heard.map(({ atS, fromM, text }) => {
    const minutes = String(Math.floor(atS / 60)).padStart(2);
    const seconds = String(Math.floor(atS % 60)).padStart(2, '0');
    return `${minutes}:${seconds} ${String(Math.round(fromM)).padStart(5)} m  ${text}\n`;
  });
  return lines.join('');
}
