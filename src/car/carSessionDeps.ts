import type { Language } from '../i18n/languages';
import type { Words } from '../i18n/provider';
import type { LatLon } from '../nav/geo/frame';
import type { Place } from '../nav/search/place';
import type { Unsubscribe } from '../platform/emitter';
import { reasonOf } from '../platform/errors';
import type { CarScreen } from '../platform/modules/carScreen';
import type { PlacesStore } from '../providers/places';
import type { RouteService } from '../services/routing/routeService';
import type { RouteDestination } from '../services/routing/routeSnapshot';
import type { SpeedAlerts } from '../services/speed/speedAlerts';
import type { VoiceGuide } from '../services/voice/voiceGuide';
import type { TestDrive } from './testDrive';

/** All that one session on a car's screen reaches. */
export interface CarSessionDeps {
  /** Begins every note of the session. */
  name: string;
  /** The driver can't reach the phone. */
  phoneFree?: boolean;
  native: CarScreen;
  routes: Pick<RouteService, 'getSnapshot' | 'subscribe' | 'start' | 'stop' | 'chooseAlternative'>;
  places: Pick<PlacesStore, 'getSnapshot' | 'subscribe' | 'addRecent'>;
  /** The destination that waits for the driver's word. */
  held: {
    get(): RouteDestination | null;
    hold(destination: RouteDestination): void;
    take(): RouteDestination | null;
    subscribe(listener: () => void): Unsubscribe;
  };
  map: { installed(): boolean; subscribe(listener: () => void): Unsubscribe };
  /** Whether a destination has to wait for the driver's word. */
  withoutAdapter(): boolean;
  /** Whether the position is trusted or was set by hand. */
  positionSet(): boolean;
  strings(): Words;
  subscribeLanguage(listener: () => void): Unsubscribe;
  subscribePhoneInFront(listener: () => void): Unsubscribe;
  voice: Pick<VoiceGuide, 'claim' | 'update'> & {
    muted(): boolean;
    setMuted(muted: boolean): void;
    /** 0 to 1. */
    volume(): number;
    subscribe(listener: () => void): Unsubscribe;
    hush(): void;
  };
  /** The car's speed, where it is known. */
  speedMps(): number | undefined;
  speed: Pick<SpeedAlerts, 'getSnapshot' | 'subscribe' | 'retain'>;
  find(text: string): Place[];
  testDrive: Pick<TestDrive, 'start' | 'stop'>;
  streetAt(point: LatLon, language: Language): string | null;
  /** How far a place is from the car, in words. */
  away(place: LatLon): string | null;
  /** Whether the app may know where it is. */
  located(): Promise<boolean>;
  retryLocation(): void;
  setCarScreen(on: boolean): void;
  /** Connects the remembered adapter. */
  connect(): void;
  note(text: string): void;
  /** Reports a problem to the developers. */
  report(text: string): void;
  every(ms: number, run: () => void): Unsubscribe;
}

/** The notes of one session. */
export class SessionNotes {
  constructor(private readonly deps: Pick<CarSessionDeps, 'name' | 'note'>) {}

  write(text: string): void {
    this.deps.note(`${this.deps.name}${text}`);
  }

  /** Notes a failure and goes on without: what the car has missed is sent again with the next change. */
  watch(sent: Promise<unknown>, what = ''): void {
    sent.catch(error => {
      this.write(`: ${what}${reasonOf(error)}`);
    });
  }
}
