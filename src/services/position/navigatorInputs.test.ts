import { expect, test } from 'vitest';
import { fixAt } from '../../triplog/testing/recorderRig';
import { GNSS_FLAGS } from '../../vehicle/sensors/sensorRecords';
import { InputQueue, toNavFix } from './navigatorInputs';

const PLACE = { tUs: 7, lat: 50, lon: 30.5, hAccM: 5 };

test.each([
  ['from satellites', {}, { ...PLACE, speedMps: 10 }],
  ['from Wi-Fi', { speedMps: Number.NaN }, PLACE],
  ['too coarse for satellites', { hAccM: 50, courseRad: 1 }, { ...PLACE, hAccM: 50, courseRad: 1 }],
  ['of unknown accuracy', { hAccM: Number.NaN }, null],
  ['of another app', { flags: GNSS_FLAGS.simulated }, null],
])('a fix %s', (_, change, fix) => {
  expect(toNavFix(fixAt(7, 50, change))).toStrictEqual(fix);
});

test('what comes late is put in order, and what is still early waits', () => {
  const queue = new InputQueue();
  const add = (tUs: number, rawKph: number) => queue.add({ tUs, obd: { tUs, speedMps: 0, rawKph } });
  for (const tUs of [30, 10, 40, 20]) add(tUs, 0);
  add(20, 1);
  expect(queue.takeUntil(5)).toEqual([]);
  const taken = queue.takeUntil(30).map(input => 'obd' in input && [input.tUs, input.obd.rawKph]);
  expect(taken).toEqual([
    [10, 0],
    [20, 0],
    [20, 1],
    [30, 0],
  ]);
  expect(queue.isEmpty).toBe(false);
});
