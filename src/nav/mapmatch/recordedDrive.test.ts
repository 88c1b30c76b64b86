import { expect, it } from 'vitest';
import { inOrder, recordedMinute } from '../../../bench/recordedMinute';
import { haversineM } from '../geo/geodesy';
import { Navigator } from './navigator';

const minute = recordedMinute();
const START_US = minute.truth[0].tUs;
const END = minute.truth[minute.truth.length - 1];

it('drives 670 m of a real road without satellites, after twenty seconds with them', () => {
  const seen = minute.fixes.filter(({ tUs }) => tUs < START_US + 20e6);
  // The recorded receiver reports its speed at once, unlike a phone's.
  const nav = new Navigator({ gnssSpeedLagS: 0 });
  for (const input of inOrder(minute.motion, minute.obd, seen)) {
    if (input.tUs > END.tUs) break;
    if ('imu' in input) nav.onImu(input.imu);
    else if ('obd' in input) nav.onObdSpeed(input.obd);
    else if ('fix' in input) nav.onGnss(input.fix);
  }
  expect(nav.initialization?.method).toBe('course');
  expect(haversineM(nav.estimate()!, END)).toBeLessThan(0.02 * 670);
});
