/*
 * Sends the state of the drive to the car's screen: places, voice, speed, labels and route. Each
 * method reads the current snapshot when it is called, so the caller needs to say only that
 * something changed, not what. The fields remember what was sent or worked out last, to spare the
 * car repeated speeds and labels and to spare the search for street names.
 */
import type { Language } from '../i18n/languages';
import type { RouteAlternative, RouteSnapshot } from '../services/routing/routeSnapshot';
import { carLabels, carPlaces, carSpeed } from './carRecords';
import { carRoute } from './carRoute';
import type { CarSessionDeps, SessionNotes } from './carSessionDeps';
import { viaNames } from './viaNames';

type Names = (string | null)[];

/** Keeps the car's screen in step with the drive. */
export class CarMirror {
  private labelled: Language | null = null;
  private hadRoute = false;
  private speedText = '';
  /**
   * The routes and language for which `names` were found; both must still match for the names to
   * be used again.
   */
  private named: { alternatives: RouteAlternative[]; language: Language; names: Names } | null = null;

  constructor(
    private readonly deps: CarSessionDeps,
    private readonly notes: SessionNotes,
  ) {}

  readonly sendPlaces = (): void => {
    const { native, places } = this.deps;
    this.notes.watch(native.setPlaces(carPlaces(places.getSnapshot())));
  };

  readonly sendVoice = (): void => {
    const { native, voice } = this.deps;
    // Null, not true, at volume 0: the car can then tell a silent phone from a voice that the
    // driver muted.
    this.notes.watch(native.setVoiceMuted(voice.volume() === 0 ? null : voice.muted()));
  };

  readonly sendSpeed = (): void => {
    const { native, speed, strings } = this.deps;
    // Not every car's module takes a speed; without the method there is nothing to work out.
    if (!native.setSpeed) return;
    const record = carSpeed(speed.getSnapshot(), strings());
    const text = JSON.stringify(record);
    // Compared as text, because a new record is built each time and would never be equal by
    // identity.
    if (text === this.speedText) return;
    this.speedText = text;
    this.notes.watch(native.setSpeed(record));
  };

  /** Shows the route and speaks along it. */
  readonly followRoute = (): void => {
    const { native, routes, voice, strings, speedMps, phoneFree } = this.deps;
    const words = strings();
    const { t, language } = words;
    // The first call sends the labels too, since `labelled` begins as null.
    if (language !== this.labelled) {
      this.labelled = language;
      this.notes.watch(native.setLabels(carLabels(t)));
    }
    const route = routes.getSnapshot();
    const names = this.namesOf(route, language);
    this.notes.watch(native.setRoute(carRoute(route, words, { names, phoneFree })));
    voice.update(route, speedMps(), voice.muted() || voice.volume() === 0, t, language);
    // Hushes only on the step from a route to none, not on each later call without one.
    if (this.hadRoute && !route) voice.hush();
    this.hadRoute = route !== null;
  };

  /** Looks for houses along the routes, so only when there are other routes or another language. */
  private namesOf(route: RouteSnapshot | null, language: Language): Names {
    const { plan, alternatives = [] } = route ?? {};
    if (!plan || alternatives.length === 0) return [];
    // Compares the array itself, not its contents: changed routes must come in a new array, or the
    // old names stay.
    if (this.named?.alternatives !== alternatives || this.named.language !== language) {
      // The current route goes first and the others follow in their order, so two alternatives
      // give three lines.
      const lines = [plan, ...alternatives.map(other => other.plan)].map(({ coordinates }) => coordinates);
      const names = viaNames(lines, point => this.deps.streetAt(point, language));
      this.named = { alternatives, language, names };
      this.notes.write(`: routes by ${names.map(name => name ?? '?').join(' / ')}`);
    }
    return this.named.names;
  }
}
