import { expect, test } from 'vitest';
import { inputsOf, loggedDrive } from '../../../bench/loggedDrive';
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
    const drive = name === 'town' ? loggedDrive('us8', 830, 1010) : loggedDrive('us31.1', 250, 457);
    const { errorsM } = rig.play(inputsOf(drive, { car: { speed } }), drive.truth);
    expect(rig.told('gnss integrity')).toEqual([]);
    expect(rig.dot().trust).toBe('TRUSTED');
    expect(Math.max(...errorsM.slice(50))).toBeLessThan(40);
  },
);
