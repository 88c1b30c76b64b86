/*
 * Turns what the driver or the car's system asks for into calls on the session's services.
 * `handle` receives the actions; typed searches and places asked for by link both pass through
 * `show`, which keeps the results so that a later 'go' can find its place by id. Every chosen
 * place ends in `lead`, which starts a route or, without an adapter, holds the destination until
 * 'confirm-held' or 'cancel-held' arrives.
 */
import { addressQueries, geoSearchText, parseGeoUri } from '../nav/search/geoUri';
import type { Place } from '../nav/search/place';
import type { CarAction, CarScreen } from '../platform/modules/carScreen';
import { carResults } from './carRecords';
import type { CarSessionDeps, SessionNotes } from './carSessionDeps';

/** A place that the car's system asks for. */
export type CarRequest = NonNullable<Awaited<ReturnType<CarScreen['takeRequest']>>>;

/** What the other parts of the session do. */
export interface SessionControls {
  /**
   * Asked after a wait, since the session may end while an answer is still on its way.
   */
  hasEnded(): boolean;
  end(): void;
  askLocated(): void;
  takeNotes(): void;
}

/** Does what the driver asks for on the car's screen. */
export class CarActions {
  /** As the car lists them: it names its choice by id alone. */
  private results: readonly Place[] = [];

  constructor(
    private readonly deps: CarSessionDeps,
    private readonly notes: SessionNotes,
    private readonly session: SessionControls,
  ) {}

  /**
   * An arrow function, so it can be handed over as a callback and keep `this`. The defaults stand
   * for fields an action does not carry.
   */
  readonly handle = ({ action, id = '', index = -1, text = '' }: CarAction) => {
    const { deps, notes, session } = this;
    const { routes, held, voice, testDrive } = deps;
    switch (action) {
      case 'end-route':
        routes.stop();
        return notes.write(": route ended on the car's screen");
      case 'go':
        return this.pick(id);
      case 'choose-alternative':
        routes.chooseAlternative(index);
        return notes.write(`: alternative ${index} picked on the car's screen`);
      case 'search':
        // Text of blanks alone empties the list without a search.
        return this.show(text, text.trim() ? deps.find(text) : []);
      case 'request':
        return this.takeRequest();
      case 'confirm-held': {
        // With nothing held, the confirmation is dropped without a note.
        const destination = held.take();
        if (!destination) return;
        deps.note("route without an adapter: the driver will follow it (car's screen)");
        return routes.start(destination);
      }
      case 'cancel-held':
        if (held.take()) notes.write(": route without an adapter dropped on the car's screen");
        return;
      case 'toggle-voice':
        return voice.setMuted(!voice.muted());
      case 'permission':
        return session.askLocated();
      case 'notes':
        return session.takeNotes();
      case 'test-drive':
        return testDrive.start();
      case 'session-ended':
        return session.end();
    }
  };

  /** Looks whether the car's system has asked for a place. */
  takeRequest(): void {
    // The request comes later or not at all: null and an answer after the session's end are both
    // ignored. A failure is noted with the prefix given to `watch`.
    const answer = this.deps.native.takeRequest().then(request => {
      if (request && !this.session.hasEnded()) this.answer(request);
    });
    this.notes.watch(answer, 'request not taken: ');
  }

  private pick(id: string): void {
    const { saved, recent } = this.deps.places.getSnapshot();
    const hasId = (place: Place) => place.id === id;
    // The driver's own places go before the last search results, so a place in both counts as a
    // destination in the note. An id found in neither does nothing.
    const own = [...saved, ...recent].find(hasId);
    const place = own ?? this.results.find(hasId);
    if (place) this.lead(place, `${own ? 'destination' : 'search result'} picked on the car's screen`);
  }

  private lead(place: Place, reason: string): void {
    const { places, routes, held, withoutAdapter } = this.deps;
    places.addRecent(place);
    const { lat, lon, title: name, id } = place;
    const destination = { lat, lon, name, id };
    // Asked once, so that the deed and the note below agree even if the adapter changes meanwhile.
    const isHeld = withoutAdapter();
    if (isHeld) {
      // The old route ends before the new goal waits, or the app would go on leading to the old
      // one.
      routes.stop();
      held.hold(destination);
    } else {
      routes.start(destination);
    }
    this.notes.write(`: ${reason}${isHeld ? ', held: no adapter' : ''}`);
  }

  private show(query: string, results: readonly Place[]): void {
    // Replaces the earlier results, so an id from an older list is found only if it is also saved
    // or recent.
    this.results = results;
    this.notes.watch(this.deps.native.setSearch({ query, results: carResults(results, this.deps.away) }));
  }

  /** Leads there at once where the place is beyond doubt; else the driver chooses. */
  private answer({ navigate, uri }: CarRequest) {
    const { native, find } = this.deps;
    const link = parseGeoUri(uri);
    if (!link) return this.notes.write(': a place asked for, not understood');

    // A point gives a single query. An address may give several, tried in order until one finds
    // something.
    const queries = link.point ? [geoSearchText(uri)!] : addressQueries(link.query!);
    const found = firstFound(queries, find);
    this.show(found.query, found.results);

    const [first] = found.results;
    if (navigate && first && (link.point || isCertain(found.results))) {
      // A link with both a point and a name keeps its own name as the title. The place is copied,
      // so the list already shown does not change.
      const isNamed = link.point && link.query;
      this.lead(isNamed ? { ...first, title: link.query! } : first, 'place asked for on the car');
      return this.notes.watch(native.showMap());
    }
    this.notes.write(`: place asked for on the car: ${found.results.length} found`);
    this.notes.watch(native.openSearch(found.query));
  }
}

/** The first query that finds something; where none does, the first of all. */
function firstFound(queries: readonly string[], find: (text: string) => Place[]) {
  for (const query of queries) {
    const results = find(query);
    if (results.length > 0) return { query, results };
  }
  // Keeps a query although nothing was found, so the car's search still opens with the text.
  return { query: queries[0], results: [] };
}

/** The only place found, or the only house, if it stands first. */
function isCertain(results: readonly Place[]): boolean {
  // For example, 'search:a1' before 'search:b2' is certain; the same two in reverse are not, nor
  // are two houses. The list must not be empty, which the caller checks first.
  const isHouse = ({ id }: Place) => id.startsWith('search:a');
  return results.length === 1 || (isHouse(results[0]) && results.filter(isHouse).length === 1);
}
