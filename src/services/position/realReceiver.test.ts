import { expect, test } from 'vitest';
import { loggedDrive } from '../../../bench/loggedDrive';
import { createCarRig } from './testing/carRig';

test.each([
  ['town', 'none'],
  ['town', 'obd'],
  ['town', 'wheels'],
  ['motorway', 'none'],
  ['motorway', 'obd'],
] as const)(
  'believes a real receiver whose speeds and courses part from its positions: %s, speed from: %s',
  (name, speed) => {
    const rig = createCarRig();
    if (speed === 'none') rig.forgetCar();
    else rig.setEngine('engine-running');
    const { inputs, truth } = loggedDrive(name, { speed });
    const { errorsM } = rig.play(inputs, truth);
    expect(rig.told('gnss integrity')).toEqual([]);
    expect(rig.dot().trust).toBe('TRUSTED');
    expect(Math.max(...errorsM.slice(50))).toBeLessThan(40);
  },
);
