import { beforeEach, expect, test } from 'vitest';
import { fake, getText, setText } from '../../platform/keyValue.memory';
import {
  applyDevSettings,
  DEFAULT_DEV_SETTINGS,
  type DevSettings,
  devSettings,
  setDevSettings,
} from './devSettings';

beforeEach(fake.reset);

// Settings without a numeric version count as version 1. "wheelYaw" came with version 2, so the
// first row loses its false and gets the default, while the second keeps it. Names without a
// default, such as "gone", are dropped.
test.each([
  [{ wheelSpeed: false, wheelYaw: false }, { wheelSpeed: false }],
  [
    { wheelSpeed: false, wheelYaw: false, version: 2 },
    { wheelSpeed: false, wheelYaw: false },
  ],
  [{ rpmPeriodS: 2, gone: true, version: 'x' }, { rpmPeriodS: 2 }],
  [null, {}],
])('%o is read with later switches at their defaults', (stored, differing) => {
  setText('dev.settings', JSON.stringify(stored));
  expect(devSettings.get()).toEqual({ ...DEFAULT_DEV_SETTINGS, ...differing });
});

function createServices() {
  const calls: string[] = [];
  // Arguments are written as JSON after the name, so a call with false reads "outage false".
  const call =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args.map(arg => JSON.stringify(arg))].join(' '));
  const services = {
    link: { setRpmPeriods: call('rpm') },
    can: { start: call('start'), stop: call('stop'), forgetFailures: call('forget') },
    position: {
      setSimulatedOutage: call('outage'),
      setPhoneOnly: call('phoneOnly'),
      setWheelYaw: call('wheelYaw'),
    },
    note: (text: string) => void calls.push(text),
  };
  return { services, calls };
}

// Only switching the outage button off reaches a service, since it must end an outage that is
// still simulated. Failures are forgotten before the CAN bus starts.
test.each<[Partial<DevSettings>, string[]]>([
  [{ outageButton: true }, []],
  [{ outageButton: false }, ['outage false']],
  [{ wheelSpeed: true }, ['can bus primary', 'forget', 'start', 'wheelYaw true']],
  [{ wheelSpeed: false }, ['can bus off', 'stop', 'wheelYaw false']],
  [{ rpmPeriodS: 2, phoneOnly: true }, ['phoneOnly true', 'rpm {"rpmPeriodRunningMs":2000}']],
])('%o turns the services it concerns', (patch, expected) => {
  const { services, calls } = createServices();
  setDevSettings(patch, services);
  expect(calls).toEqual(expected);
  expect(JSON.parse(getText('dev.settings')!)).toEqual({ ...DEFAULT_DEV_SETTINGS, ...patch, version: 2 });
});

// The stored text lacks "wheelYaw", whose default is true, yet the call says false: it needs
// "wheelSpeed" as well.
test('at the start every service is turned as the settings say', () => {
  setText('dev.settings', '{"wheelSpeed":false}');
  const { services, calls } = createServices();
  applyDevSettings(services);
  expect(calls).toEqual(['phoneOnly false', 'stop', 'wheelYaw false', 'rpm {"rpmPeriodRunningMs":5000}']);
});
