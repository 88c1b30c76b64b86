/*
 * Checks the texts for the car's state and for link errors against the English strings, without
 * drawing anything. Both tables feed plain data to the functions of carTexts; the first varies one
 * base reading, so a case shows just what sets it apart.
 */
import { expect, it } from 'vitest';
import { en } from '../../i18n/strings';
import { Colors } from '../../theme/palette';
import { toSpeedSample } from '../../vehicle/can/speed/canSpeedFeed';
import type { LinkError } from '../../vehicle/link/linkSnapshot';
import { type CarReading, carRows, gattDumpOf, linkErrorText } from './carTexts';

/**
 * Stands in for the translator, so expectations can name the entries of the same table.
 */
const t = (key: keyof typeof en) => en[key];

/**
 * A car under way: raw 42.5 is rounded to the 43 km/h that the cases expect, and with both wheel
 * settings on there is a row for the turns.
 */
const READING: CarReading = {
  link: {
    link: 'polling',
    engine: 'engine-running',
    speedFromCan: false,
    canOff: null,
    lastSpeed: { raw: 42.5, speedMps: 11.8, txUs: 0, rxUs: 0, tUs: 0 },
  },
  settings: { wheelSpeed: true, wheelYaw: true },
  turnsFromWheels: false,
  isCarKnown: true,
};

it.each<[string, Partial<CarReading['link']>, Partial<CarReading>, string[]]>([
  ['drives', {}, {}, [en.carRunning, '43 km/h', 'OBD', en.turnsFromPhone]],
  [
    'reverses',
    {
      speedFromCan: true,
      lastSpeed: toSpeedSample({ tUs: 0, speedMps: 0.94, wheelsMps: null, gear: 'R', reverse: true }),
    },
    { turnsFromWheels: true },
    [en.carRunning, '3 km/h · reverse', en.speedFromWheels, en.turnsFromWheels],
  ],
  [
    'does not answer yet, behind an adapter that froze',
    { link: 'standby', engine: 'unknown', lastSpeed: null, canOff: 'firmware' },
    { settings: { wheelSpeed: true, wheelYaw: false } },
    [en.carWaiting, '—', `OBD · ${en.wheelsFroze}`],
  ],
  [
    'drives without an engine',
    { engine: 'engine-off' },
    {},
    [en.driving, '43 km/h', 'OBD', en.turnsFromPhone],
  ],
  [
    'comes to a stop without an engine',
    { engine: 'engine-off', lastSpeed: { raw: 0.3, speedMps: 0.1, txUs: 0, rxUs: 0, tUs: 0 } },
    {},
    [en.carEngineOff, '0 km/h', 'OBD', en.turnsFromPhone],
  ],
  ['fell silent under way', { engine: 'unknown' }, {}, [en.carWaiting, '—', 'OBD', en.turnsFromPhone]],
  ['is parked', { engine: 'ignition-off' }, {}, [en.carIgnitionOff]],
  [
    'has never answered',
    { link: 'standby', engine: 'ignition-off', lastSpeed: null },
    { isCarKnown: false },
    [en.carWaiting, '—', 'OBD', en.turnsFromPhone],
  ],
  ['is out of reach', { link: 'reconnecting' }, {}, []],
])('tells of a car that %s', (_, link, change, expected) => {
  // The link is merged separately, as a case names only some of its fields and a plain spread
  // would drop the others.
  const reading = { ...READING, ...change, link: { ...READING.link, ...link } };
  // Labels and colours are left out of the comparison; the number and order of the rows are not.
  expect(carRows(reading, Colors.light, t).map(({ value }) => value)).toEqual(expected);
});

// The order of the checks shows here: a list of services wins over the text for its code, a native
// timeout wins over 'other', and an empty list '[]' falls through to the text for
// 'no-uart-service'.
it.each<[LinkError, string]>([
  [{ code: 'adapter-silent', message: 'no answer to the reset' }, en.adapterSilent],
  [{ code: 'not-elm327', message: 'probe failed at ATI' }, en.adapterStrange],
  [{ code: 'device-not-found' }, en.adapterUnreachable],
  [{ code: 'other', message: 'no connection in 15 s', nativeCode: 'timeout' }, en.adapterUnreachable],
  [{ code: 'other', message: 'GATT error 133' }, 'other: GATT error 133'],
  [{ code: 'other', message: '[{"uuid":"1800"}]' }, en.adapterUnknown],
  [{ code: 'no-uart-service', message: '[{"uuid":"1800"}]' }, en.adapterUnknown],
  [{ code: 'no-uart-service', message: '[]' }, en.adapterStrange],
])('explains the error %j', (error, text) => {
  expect(linkErrorText(error, t)).toBe(text);
  // In these cases a message with 'uuid' is a service list. An error without a message must give
  // null, not undefined.
  expect(gattDumpOf(error)).toBe(error.message?.includes('uuid') ? error.message : null);
});
