/*
 * Checks how scanned devices are classed and sorted, and whose maker offers a firmware updater,
 * using the real tables of profiles.
 */
import { expect, test } from 'vitest';
import { firmwareUpdaterFor } from './profiles';
import { compareDevices, rankDevice } from './ranking';

/**
 * The 128-bit form of FFF0; profiles are matched on normalized UUIDs, so both spellings find the
 * same one.
 */
const LONG_FFF0 = '0000fff0-0000-1000-8000-00805f9b34fb';

// BlueDriver matches the generic "obd" pattern and a known service too, yet ranks as non-elm and
// gets no profile. An undefined here also fits a missing key, since toEqual treats them alike.
test.each([
  ['IOS-Vlink', [], 'known-name', 'Vgate', undefined],
  ['OBDII', [LONG_FFF0], 'known-profile', 'Generic ELM327', 'fff0'],
  [null, ['180A', '18f0'], 'known-profile', undefined, 'vgate'],
  ['KW902', [], 'known-name', 'Konnwei', undefined],
  ['BlueDriver OBD', [LONG_FFF0], 'non-elm', 'BlueDriver (proprietary, not ELM327)', undefined],
  ['Headphones', ['180F'], 'unknown', undefined, undefined],
])('ranks %s with %j', (name, serviceUuids, rank, brandHint, profileId) => {
  expect(rankDevice({ name, serviceUuids, remembered: false })).toEqual({ rank, brandHint, profileId });
  expect(rankDevice({ name, serviceUuids, remembered: true }).rank).toBe('remembered');
});

test('lists by rank, signal and name', () => {
  const devices = [
    { name: 'f', rank: 'non-elm', rssi: -20 },
    { name: 'e', rank: 'unknown' },
    { name: 'd', rank: 'known-name' },
    { name: null, rank: 'known-name' },
    { name: 'c', rank: 'known-name', rssi: -75 },
    { name: 'b', rank: 'known-name', rssi: -60 },
    { name: 'a', rank: 'remembered', rssi: -90 },
  ] as const;
  const order = devices.toSorted(compareDevices).map(({ name }) => name);
  // The unnamed device and "d" tie on rank and missing signal; null compares as an empty name and
  // goes first.
  expect(order).toEqual(['a', 'b', 'c', null, 'd', 'e', 'f']);
});

test('knows whose firmware can be updated', () => {
  // A known accessory protocol outweighs the name; an unknown one, as in the last case, leaves the
  // decision to the name.
  expect(firmwareUpdaterFor({ id: 'mfi:12:com.obdlink', name: 'vLinker' })).toBe('obdlink');
  expect(firmwareUpdaterFor({ id: 'ble:1', name: 'iCar Pro' })).toBe('vgate');
  expect(firmwareUpdaterFor({ id: 'mfi:12:com.other', name: 'OBDII' })).toBeNull();
});
