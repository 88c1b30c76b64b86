/*
 * Sets up a whole car session for tests: a fake screen that records what it is shown and sends the
 * driver's actions, and a rig that builds around it all that a session reaches. A test begins the
 * session, lets the car act or changes the rig's state, settles the promises, and then reads the
 * car's records and the rig's lists. Routes and places are the app's own classes, over a small
 * valley and a store in memory. Much of the rest only writes down what the session asked for.
 */
import { LANGUAGES, type Language } from '../../i18n/languages';
import type { TextKey } from '../../i18n/strings';
import type { Place } from '../../nav/search/place';
import { Emitter } from '../../platform/emitter';
import { memoryStore } from '../../platform/kvStore';
import type { CarAction, CarMapGesture, CarScreen } from '../../platform/modules/carScreen';
import { createEvents } from '../../platform/modules/events';
import { observable } from '../../platform/observable';
import { PlacesStore } from '../../providers/places';
import type { RouteDestination } from '../../services/routing/routeSnapshot';
import { RouteRig } from '../../services/routing/testing/routeRig';
import { valley } from '../../services/routing/testing/valley';
import type { SpeedAlertsSnapshot } from '../../services/speed/speedAlerts';
import { fakeSource } from '../../services/testing/fakeSource';
import { runCarSession } from '../carSession';
import type { CarSessionDeps } from '../carSessionDeps';

/**
 * Keeps the part of each name after "set", so setRoute gives "Route"; members that don't begin
 * with "set", such as showMap, map to never and drop out.
 */
type Shown = { [Call in keyof CarScreen as Call extends `set${infer What}` ? What : never]: unknown };

/** A car's screen that keeps what it is shown. */
export class FakeCar {
  /** By name, in the order of the calls. */
  calls: string[] = [];
  /** What was last set, by its name, such as "Route" or "Notice". */
  shown: Partial<Shown> = {};
  carNotes: { text: string; problem: boolean }[] = [];
  request: { navigate: boolean; uri: string } | null = null;
  connected = true;
  testDrive = false;
  /** What every call that shows something fails with. */
  failure: unknown = null;
  private readonly events = createEvents<{
    onCarAction: CarAction;
    onMapGesture: CarMapGesture;
    onConnect: Record<string, never>;
  }>();

  readonly screen: CarScreen = {
    addListener: (name, handler) => {
      // Listed among the calls, which lets a test count sessions by how often "listen onCarAction"
      // appears.
      this.calls.push(`listen ${name}`);
      return this.events.addListener(name, handler);
    },
    setLabels: record => this.show('Labels', record),
    setRoute: record => this.show('Route', record),
    setSpeed: record => this.show('Speed', record),
    setNotice: record => this.show('Notice', record),
    setPlaces: record => this.show('Places', record),
    setSearch: record => this.show('Search', record),
    setVoiceMuted: record => this.show('VoiceMuted', record),
    setRecentre: shown => this.show('Recentre', shown),
    // Doesn't go through show(), so a failure that is set leaves this call and showMap alone.
    openSearch: async query => void this.calls.push(`openSearch ${query}`),
    showMap: async () => void this.calls.push('showMap'),
    takeNotes: async () => {
      this.calls.push('takeNotes');
      // Empties the list as it returns it, so each note is handed over once.
      return this.carNotes.splice(0);
    },
    takeRequest: async () => {
      this.calls.push('takeRequest');
      const { request } = this;
      // A request is given once; later calls get null until a test sets another.
      this.request = null;
      return request;
    },
    isConnected: () => {
      this.calls.push('isConnected');
      return this.connected;
    },
    isTestDrive: () => {
      this.calls.push('isTestDrive');
      return this.testDrive;
    },
  };

  private async show(what: keyof Shown, record: unknown): Promise<void> {
    this.calls.push(`set${what}`);
    // The call is already recorded here, so a failed attempt is seen in calls, while shown keeps
    // the last record that got through. The method is async, so the caller gets a rejected
    // promise, not an exception.
    if (this.failure) throw this.failure;
    this.shown[what] = record;
  }

  /** The driver does something on the car's screen. */
  act(action: CarAction['action'], more: Omit<CarAction, 'action'> = {}): void {
    this.events.emit('onCarAction', { action, ...more });
  }

  /** The driver touches the map on the car's screen. */
  gesture(gesture: CarMapGesture): void {
    this.events.emit('onMapGesture', gesture);
  }

  connect(): void {
    // Set before the event is sent, because a listener may ask isConnected while it handles it.
    this.connected = true;
    this.events.emit('onConnect', {});
  }

  /** The calls since it was last asked. */
  newCalls(): string[] {
    // Takes the calls out of the list, so a count made later sees only what came after.
    return this.calls.splice(0);
  }
}

/** A car with a screen, and an app that leads it through the valley. */
export class CarRig {
  /**
   * May be replaced by a test: the next begin() takes the screen of the car that is here then.
   */
  car = new FakeCar();
  readonly drive = new RouteRig(valley.bytes);
  readonly notes: string[] = [];
  readonly reported: string[] = [];
  /** What else the session does to the app. */
  readonly told: string[] = [];
  readonly places = new PlacesStore(memoryStore());
  readonly held = observable<RouteDestination | null>(null);
  readonly hasMap = observable(true);
  readonly language = observable<Language>('en');
  readonly phoneInFront = new Emitter();
  readonly voice = observable({ muted: false, volume: 0.8 });
  readonly speed = fakeSource<SpeedAlertsSnapshot>({ speed: { over: false }, camera: null });
  /** What a search finds, by its text. */
  found: Record<string, Place[]> = {};
  /**
   * An Error makes the question itself fail, as opposed to the answer being no.
   */
  located: boolean | Error = true;
  withoutAdapter = false;
  positionSet = true;
  /**
   * Callbacks wait here whatever their interval, until their unsubscribe takes them out.
   */
  readonly timers = new Set<() => void>();
  private readonly note = (text: string) => void this.notes.push(text);

  constructor(private readonly phoneFree = false) {
    // The car has a position before any session begins: it stands at A.
    this.drive.show(valley.at.A, { speedMps: 0 });
  }

  /** Ends when the session does. */
  begin(others: Partial<CarSessionDeps> = {}): Promise<void> {
    // The others replace whole entries and aren't merged into them, so a test that passes its own
    // voice must give all of its members.
    return runCarSession({ ...this.deps(), ...others });
  }

  /** Lets promises come true. */
  async settle(): Promise<void> {
    // Each round lets waiting promises go one step further, which covers chains of about ten
    // steps. Timers get no turn here.
    for (let i = 0; i < 10; i++) await Promise.resolve();
  }

  /** Lets the time of all repeating timers pass once. */
  async tick(): Promise<void> {
    // A Set also visits what is added during the loop, so a timer that begins within a tick runs
    // in that same tick; one removed before its turn doesn't.
    for (const run of this.timers) run();
    await this.settle();
  }

  private deps(): CarSessionDeps {
    const { drive, places, held, hasMap, language, voice, speed, told, note } = this;
    return {
      name: this.phoneFree ? 'carplay' : 'android auto',
      phoneFree: this.phoneFree,
      native: this.car.screen,
      routes: drive.routes,
      places,
      held: {
        ...held,
        hold: held.set,
        // Reads before it clears, so the destination goes to one taker only and the next one gets
        // null.
        take() {
          const destination = held.get();
          held.set(null);
          return destination;
        },
      },
      map: { installed: hasMap.get, subscribe: hasMap.subscribe },
      // Read from the rig at each call, like positionSet, found and located, so a test can change
      // the field in the middle of a session.
      withoutAdapter: () => this.withoutAdapter,
      positionSet: () => this.positionSet,
      strings: () => ({ language: language.get(), t: key => this.text(key) }),
      subscribeLanguage: language.subscribe,
      subscribePhoneInFront: this.phoneInFront.on,
      voice: {
        muted: () => voice.get().muted,
        // Spreads the old value, so that muting leaves the volume as it is.
        setMuted: muted => voice.set({ ...voice.get(), muted }),
        volume: () => voice.get().volume,
        subscribe: voice.subscribe,
        claim: () => {
          // Claim and release are both told, so a test can see that the session gives the voice
          // back.
          told.push('voice claimed');
          return () => void told.push('voice released');
        },
        update() {},
        hush: () => void told.push('hushed'),
      },
      speedMps: () => 0,
      speed: { ...speed, retain: () => () => void told.push('speed released') },
      find: text => this.found[text] ?? [],
      testDrive: { start: () => void told.push('test drive'), stop: () => void told.push('test drive off') },
      // The latitude alone decides: north of S is one street, and the rest, S included, the other.
      // A test can thus foresee the name for any point.
      streetAt: ({ lat }) => (lat > valley.at.S.lat ? 'Північна' : 'Південна'),
      away: () => '1 km',
      located: async () => {
        if (this.located instanceof Error) throw this.located;
        return this.located;
      },
      retryLocation: () => void told.push('location retried'),
      setCarScreen: on => void told.push(`car screen ${on ? 'on' : 'off'}`),
      connect: () => void told.push('connect'),
      note,
      report: text => void this.reported.push(text),
      // The interval is ignored: only tick() makes these run.
      every: (_, run) => {
        this.timers.add(run);
        return () => void this.timers.delete(run);
      },
    };
  }

  private text(key: TextKey): string {
    // Looks into the app's own texts, so what the car is shown reads as in the app.
    return LANGUAGES[this.language.get()].texts[key];
  }
}
