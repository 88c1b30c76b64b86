import { beforeEach, expect, test, vi } from 'vitest';
import type { NewRouteStop, RouteSnapshot } from '../routing/routeSnapshot';
import { heldRoute, holdRouteForGuide } from './routeWithoutAdapter';
import { addStopWithUndo, offerRouteUndo, TRIP_UNDO_MS, tripUndo } from './tripUndo';

const HERE = { lat: 46.48, lon: 30.72 };
let told: unknown[] = [];
let hasRoom = true;
const routes = {
  addStop: ({ key }: NewRouteStop) => hasRoom && told.push(['add', key]) > 0,
  removeStop: (key: string) => void told.push(['remove', key]),
  start: (...args: unknown[]) => void told.push(['start', ...args]),
};

beforeEach(() => {
  told = [];
  hasRoom = true;
  tripUndo.clear();
});

test('only the last stop can be taken back, and a refused one leaves it so', () => {
  addStopWithUndo(routes, { ...HERE, key: 'cafe', name: 'Café' });
  const { id } = tripUndo.getSnapshot()!;
  expect(addStopWithUndo(routes, HERE)).toBe(true);
  const { stopKey } = tripUndo.getSnapshot()!;
  tripUndo.clear(id);
  hasRoom = false;
  expect(addStopWithUndo(routes, HERE)).toBe(false);
  tripUndo.take();
  tripUndo.take();
  expect(told).toEqual([
    ['add', 'cafe'],
    ['add', stopKey],
    ['remove', stopKey],
  ]);
});

test('nothing is left to take back after a sleep of the phone', () => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(0);
  addStopWithUndo(routes, HERE);
  clock.mockReturnValue(TRIP_UNDO_MS - 1);
  tripUndo.wake();
  expect(tripUndo.getSnapshot()).not.toBeNull();
  clock.mockReturnValue(13 * 3_600_000);
  tripUndo.wake();
  expect(tripUndo.getSnapshot()).toBeNull();
  clock.mockRestore();
});

test('a replaced route comes back with its stops, in place of a destination that waits', () => {
  const previous = { status: 'planning', destination: HERE, stops: [{ ...HERE, key: 's1' }] };
  offerRouteUndo(routes, { ...previous, status: 'failed' } as RouteSnapshot, null);
  expect(tripUndo.getSnapshot()).toBeNull();
  offerRouteUndo(routes, previous as RouteSnapshot, 'Home');
  holdRouteForGuide(HERE);
  tripUndo.take();
  expect([heldRoute(), told]).toEqual([null, [['start', HERE, { stops: previous.stops }]]]);
});
