/*
 * Sends a simulated drive over city roads as in-memory sensor events and sets limits on the
 * position errors that come back. The trip and the road graph on offer are opened separately from
 * the same bytes, so the car drives on roads the graph has.
 */
import { expect, test, vi } from 'vitest';
import { cityRoads, openRoads } from '../../../bench/cityRoads';
import { fake } from '../../platform/modules/sensorCapture.memory';
import { SensorService } from '../../vehicle/sensors/service';
import type { SharedRoadGraph } from '../offline-map/roadGraphFile';
import { badDay, followTrip, type PhoneSensors, quantile } from './testing/wholeDrive';

// A turn of the in-memory platform takes a millisecond, and a simulated drive takes thousands.
vi.mock(import('../../platform/clock'), async importClock => ({
  ...(await importClock()),
  nextTurn: run => {
    const turn = setImmediate(run);
    return () => clearImmediate(turn);
  },
}));

test('on a bad day the dot stays with the car', async () => {
  const bytes = cityRoads('Odesa');
  const phone: PhoneSensors = {
    sensors: new SensorService(),
    fix: fix => fake.emit('onGnss', fix),
    motion: batch => fake.emit('onImuBatch', batch),
  };
  // The cast covers the fields left out, `file` and `close`: code that used them here would find
  // undefined.
  const entry = { key: 'odesa:1', region: 'odesa', graph: openRoads(bytes) } as SharedRoadGraph;
  const trip = badDay(openRoads(bytes), 9000, 3);
  const { dotM, puckM, trustedAfterS, notes } = await followTrip(trip, phone, {
    roadGraph: { current: () => entry, subscribe: () => () => {} },
  });
  for (const errorsM of [dotM, puckM]) {
    // The count is needed because `Math.max` of an empty list is -Infinity and would pass the
    // limit below. The length check on `trustedAfterS` does the same.
    expect(errorsM.length).toBeGreaterThan(1200);
    expect(quantile(errorsM, 0.5)).toBeLessThan(15);
    expect(Math.max(...errorsM)).toBeLessThan(60);
  }
  expect(trustedAfterS).toHaveLength(4);
  expect(Math.max(...trustedAfterS)).toBeLessThan(30);
  expect(notes).toContainEqual(expect.stringMatching(/^gnss integrity outside/));
  expect(notes).toContainEqual(expect.stringMatching(/^nav parked pose saved/));
});
