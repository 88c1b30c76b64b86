/*
 * Plays drives to CanAutoIds on a fake bus and follows which CAN ids it listens to, from trying
 * candidates to settling on a profile or giving up. The start helper begins a drive, and its
 * listen function moves time on, sends frames and closes the listening windows. What was learnt
 * carries over from one start to the next, so the order of drives within a test matters.
 */
import { expect, test } from 'vitest';
import { mazdaFrame } from '../../devtools/emulator/mazdaFrames';
import { CanAutoIds, candidateIds, idsAfterBufferFull } from './canAutoIds';
import { navigationIds } from './profiles/carProfile';
import { profileByKey } from './profiles/matching';
import { fakeBus } from './testing/fakeBus';

const MAZDA_VIN = 'JM3TESTCAR0000001';
const MAZDA_IDS = [0x215, 0x228];

function start(vin: string | null) {
  const fake = fakeBus(vin);
  const autoIds = new CanAutoIds(fake.deps);
  autoIds.start();
  /** Listens in windows of a second; the car sends these ids 50 times a second. */
  const listen = (seconds: number, sent: number[] = []) => {
    for (let i = 0; i < seconds * 50; i++) {
      fake.wait(0.02);
      for (const id of sent) {
        // A frame gets through if its id is being listened to at that moment, as with a filter on
        // the bus.
        if (fake.car.listened?.includes(id)) fake.hear(id, mazdaFrame(id, { speedKph: 30, yawRad: 0 })!);
      }
      // 50 steps of 0.02 s make one second, so windows close at i = 49, 99 and so on.
      if (i % 50 === 49) fake.endWindow(1);
    }
  };
  return { ...fake, autoIds, listen };
}

test('tries the ids of the make in batches, and remembers those that fit', () => {
  const { car, autoIds, listen } = start('WVWTESTCAR0000001');
  const all = candidateIds(car.vin);
  expect(car.listened).toEqual(all.slice(0, 8));
  listen(3);
  // Three silent windows are enough to move from the first eight candidates to the next eight.
  expect(car.listened).toEqual(all.slice(8, 16));

  car.vin = MAZDA_VIN;
  autoIds.refresh();
  listen(2.1, MAZDA_IDS);
  const chosen = { state: 'chosen', ids: MAZDA_IDS, profile: 'mazda/mazda/mazda_2017' };
  expect([autoIds.status, car.listened]).toEqual([chosen, MAZDA_IDS]);

  autoIds.stop();
  autoIds.start();
  // Remembered ids are probed again on the next drive before they count as chosen.
  expect(autoIds.status).toEqual({ state: 'probing', ids: MAZDA_IDS });
});

test('a car that lets nothing be heard on two drives is left alone', () => {
  const { car, autoIds, listen } = start(MAZDA_VIN);
  const drive = (moving: boolean) => {
    // Gives the state right after the start, the state after ten silent seconds, and the ids
    // listened to at the end.
    car.moving = moving;
    autoIds.stop();
    autoIds.start();
    const { state } = autoIds.status;
    listen(10);
    return [state, autoIds.status.state, car.listened];
  };
  expect(drive(false)).toEqual(['probing', 'none', null]);
  expect(drive(true)).toEqual(['probing', 'none', null]);
  expect(drive(true)).toEqual(['probing', 'none', null]);
  // The first drive, standing still, did not count: it took two moving ones before a start gave
  // "none" at once.
  expect(drive(true)).toEqual(['none', 'none', null]);
  autoIds.forgetNone();
  expect(drive(true)).toEqual(['probing', 'none', null]);
});

test.each([
  [null, 'no-vin'],
  ['VF1TESTCAR0000002', 'unknown-make'],
])('nothing is listened to for the VIN %s', (vin, state) => {
  const { car, autoIds } = start(vin);
  expect([autoIds.status.state, car.listened]).toEqual([state, null]);
});

test('after a full buffer only what navigation needs is listened to', () => {
  const profile = profileByKey('mazda/mazda/mazda_2017')!;
  const needed = navigationIds(profile);
  expect(idsAfterBufferFull([...needed, 0x82], profile)).toEqual(needed);
  // Null means that nothing is left to drop, as the list already holds just the needed ids.
  expect(idsAfterBufferFull(needed, profile)).toBeNull();
});
