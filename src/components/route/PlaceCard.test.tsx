// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { PlatformError } from '../../platform/errors';
import { fake as keyValue } from '../../platform/keyValue.memory';
import { PositionProvider } from '../../providers/position';
import { takeHeldRoute } from '../../services/navigation/routeWithoutAdapter';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import { PlaceCard } from './PlaceCard';

const HOUSE = { id: 'house', title: 'House', detail: null, lat: 46.48, lon: 30.72 };
const ENTRANCE = { ref: '2', lat: 46.481, lon: 30.72 };
const OTHER = { id: 'other', lat: 46.5, lon: 30.7 };

/**
 * One log for both sides: the fake routes push arrays such as ['start', id, name], and the card's
 * exits push plain strings. A single comparison therefore checks the calls, the exit and their
 * order.
 */
let told: unknown[] = [];
// Language, dialogs and the held route live in modules and outlast a render, so each case starts
// by setting them afresh.
beforeEach(() => {
  languagePreference.set('en');
  told = [];
  dialogs.reset();
  takeHeldRoute();
});
afterEach(() => {
  keyValue.reset();
  vi.restoreAllMocks();
  cleanup();
});

/**
 * What a case leaves out is filled in by openCard: {} is an active trip to OTHER without stops,
 * while null is no trip at all.
 */
interface Trip extends Partial<Pick<RouteSnapshot, 'status' | 'failure'>> {
  destination?: { id: string };
  stops?: { id: string }[];
}

function openCard(trip: Trip | null, { withoutAdapter = false, hasRoom = true } = {}) {
  const settings = fakeSource({ phoneOnly: withoutAdapter });
  const route = trip && { status: 'active', destination: OTHER, stops: [], ...trip };
  const routes = {
    ...fakeSource(route),
    maxStops: 5,
    start: ({ id, name }: { id: string; name: string }) => told.push(['start', id, name]),
    stop() {},
    // push returns the new length, so a call with room is logged and answers true; without room
    // the && stops before the push, and nothing is logged.
    addStop: ({ id }: { id: string }) => hasRoom && told.push(['add', id]) > 0,
  };
  provideRuntime(() => {
    // A fake source has the two functions that the runtime expects under the names of its
    // settings, so they are only renamed.
    const { getSnapshot: getDevSettings, subscribe: subscribeDevSettings } = settings;
    const link = fakeSource({ link: 'idle', protocolSearch: false });
    const position = fakeSource(null);
    return { link, routes, position, getDevSettings, subscribeDevSettings } as unknown as AppRuntime;
  });
  render(
    <I18nProvider>
      <PositionProvider gnss={false}>
        <PlaceCard place={{ ...HOUSE, entrances: [ENTRANCE] }} onExit={how => told.push(how)} />
      </PositionProvider>
    </I18nProvider>,
  );
}

/**
 * getByRole throws unless exactly one button has this name, so each press also checks that the
 * button is there.
 */
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
/**
 * The result follows the order of this list, not that on the screen.
 */
const offered = () =>
  ['Start guidance', 'Stop guidance', 'Add as a stop', 'Add a stop'].filter(name =>
    screen.queryByRole('button', { name }),
  );

// The full trip has five stops against a maxStops of 5. The failed one counts as no trip, so it
// offers the same as the first row.
it.each<[string, Trip | null, string[]]>([
  ['no trip', null, ['Start guidance', 'Add a stop']],
  ['a trip elsewhere', {}, ['Start guidance', 'Add as a stop']],
  ['a trip that stops here', { stops: [{ id: 'house' }] }, ['Start guidance']],
  ['a full trip', { stops: Array(5).fill({ id: 'x' }) }, ['Start guidance']],
  ['a trip to here', { destination: HOUSE, status: 'planning' }, ['Stop guidance']],
  [
    'no way to here',
    { destination: HOUSE, status: 'failed', failure: 'too-far' },
    ['Start guidance', 'Add a stop'],
  ],
])('offers what fits %s', (_, trip, actions) => {
  openCard(trip);
  expect(offered()).toEqual(actions);
  expect(screen.queryByText('Too far to plan on the phone.') !== null).toBe(trip?.status === 'failed');
});

// The door's id is 'house:e2', which differs from the destination 'house', so choosing it brings
// the start button back.
it('leads to the chosen entrance, also where the building is already the destination', () => {
  openCard({ destination: HOUSE });
  press('entrance 2');
  press('Start guidance');
  expect(told).toEqual([['start', 'house:e2', 'House, entrance 2'], 'map']);
});

// splice(0) empties the log as it reads it, and cleanup removes the first card, since two cards
// would make the button's name ambiguous. In the second half no 'start' is logged: the route is
// held instead.
it('picks stops only for a trip that has begun, not for one that waits for a promise', () => {
  openCard(null);
  press('Add a stop');
  expect(told.splice(0)).toEqual([['start', 'house', 'House'], 'adding']);
  cleanup();
  openCard(null, { withoutAdapter: true });
  press('Add a stop');
  expect(told).toEqual(['map']);
});

it('stays and says why when the trip takes no other stop', () => {
  openCard({}, { hasRoom: false });
  press('Add as a stop');
  expect([told, dialogs.alerts[0].message]).toEqual([[], 'You can add up to 5 stops to a route.']);
});

// The ids differ, so the button is offered, but the coordinates are the same. The card leaves as
// after an added stop, though no 'add' reached the routes.
it('adds no place that the trip leads to already, found in another way', () => {
  openCard({ destination: { ...HOUSE, id: 'recent' } });
  press('Add as a stop');
  expect(told).toEqual(['trip']);
});

// The failed write costs only the saving: no confirmation appears, and the trip still starts
// although the place can't be kept among the recent ones.
it('leads there also when the phone is full, and says that nothing more is kept', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  openCard(null);
  keyValue.failWrites(new PlatformError('space', 'full'));
  press('Home');
  expect(dialogs.alerts[0].message).toContain('Not enough free space');
  expect(screen.queryByText('Saved as Home')).toBeNull();
  press('Start guidance');
  expect(told).toEqual([['start', 'house', 'House'], 'map']);
});
