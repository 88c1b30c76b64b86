import { openRoads } from '../../../../bench/cityRoads';
import { LANGUAGES, type Language } from '../../../i18n/languages';
import type { TextKey } from '../../../i18n/strings';
import type { LatLon } from '../../../nav/geo/frame';
import { bearingRad } from '../../../nav/geo/geodesy';
import { CameraIndex } from '../../../nav/speed/cameras/cameraIndex';
import { Roadside } from '../../../nav/speed/roadside';
import { Emitter } from '../../../platform/emitter';
import type { ShownPosition } from '../../position/shownPosition';
import type { RouteSnapshot, RouteStop } from '../../routing/routeSnapshot';
import { RouteRig } from '../../routing/testing/routeRig';
import { SpeedAlerts } from '../../speed/speedAlerts';
import { cameraPhrase, recordedPhrases } from '../phrases';
import { playSpeedWarning, sayPhrases } from '../voice';
import { VoiceGuide } from '../voiceGuide';
import { Driver } from './driver';
import { Ear } from './ear';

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
    rig,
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

/** Writes down what is heard. */
class Listener {
  private readonly ear: Ear;
  private heardSinceM = 0;

  constructor(
    rig: RouteRig,
    private readonly drive: HeardDrive,
    private readonly texts: ReadonlyMap<string, string>,
  ) {
    this.ear = new Ear(rig);
  }

  get isHearing(): boolean {
    return this.ear.isHearing;
  }

  async listen(atS: number, alongM: number, { guidance, maneuvers }: RouteSnapshot): Promise<void> {
    const { heard, trips } = this.drive;
    const { ended, begun } = await this.ear.listen(atS);
    if (ended && ended.id !== 'lead-in') heard.at(-1)!.toM -= alongM - this.heardSinceM;
    if (!begun || begun.id === 'lead-in') return;
    const { id } = begun;
    const maneuver = guidance!.nextIndex;
    const fromM = maneuvers![maneuver].atM - alongM;
    this.heardSinceM = alongM;
    const text = this.texts.get(id) ?? '♪';
    heard.push({ id, text, atS, trip: trips.length - 1, maneuver, fromM, toM: fromM });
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
