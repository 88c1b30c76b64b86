/*
 * Checks the path from makes table and signal database to a chosen profile and its readers.
 * Traffic is simulated rather than recorded: `heard` turns a profile's own `ids` into the map that
 * `matchProfiles` expects, so a car can be made to fit or be spoilt on purpose. The last tests
 * feed raw bytes to single readers.
 */
import { expect, test } from 'vitest';
import { type CanProfile, navigationIds } from './carProfile';
import { makeForVin } from './makes';
import { allProfiles, matchProfiles, profileByKey, type SeenId, speedProfile } from './matching';

const profile = (key: string) => profileByKey(key)!;

/** What is heard of a car that sends the messages of the profile. */
const heard = ({ ids }: CanProfile, except: number[] = []) =>
  new Map<number, SeenId>(
    [...ids].filter(([id]) => !except.includes(id)).map(([id, { size }]) => [id, { frames: 50, len: size }]),
  );

test('the whole makes table finds its messages in the signal database', () => {
  const profiles = allProfiles();
  // A field that a DBC file lacks is dropped silently, so these counts are what reveals lost
  // wheels. A profile without speed ids could never be picked by `speedProfile`.
  expect(profiles).toHaveLength(52);
  expect(profiles.filter(({ wheels }) => wheels)).toHaveLength(40);
  expect(profiles.filter(({ speedIds }) => speedIds.length === 0)).toEqual([]);
});

// Case doesn't matter. With null, `matchProfiles` tries the profiles of every make.
test.each([
  ['1G4', 'gm'],
  ['JTD', 'toyota'],
  ['wba', 'bmw'],
  ['VF1', null],
  ['', null],
])('the make of a VIN that begins with "%s" is %s', (vin, make) => {
  expect(makeForVin(vin)).toBe(make);
});

test('of two cars with the same wheel message, the one that was heard whole fits', () => {
  const [ilx, rdx] = ['acura_ilx_2016_can_generated', 'acura_rdx_2018_can_generated'].map(name =>
    profile(`honda/honda/${name}`),
  );
  // The speed is heard for both cars, so the share of messages heard decides.
  const best = (seen: Map<number, SeenId>, vin = 'JHM') => matchProfiles({ seen, vin, listened: null })[0];
  expect(best(heard(ilx)).profile.key).toBe(ilx.key);
  expect(best(heard(rdx)).profile.key).toBe(rdx.key);
  expect(best(heard(rdx), 'JTD')?.profile.make).not.toBe('honda');
});

test('an id with another length belongs to another car', () => {
  const mazda = profile('mazda/mazda/mazda_2017');
  const seen = heard(mazda);
  // Spoiling the two speed messages leaves 3 of 5: still a match, but none that `speedProfile`
  // accepts.
  for (const id of mazda.speedIds) seen.set(id, { frames: 50, len: 6 });
  const request = { seen, vin: 'JM3', listened: null };
  expect(matchProfiles(request)[0]).toMatchObject({ speed: false, seen: 3, heard: 5 });
  expect(speedProfile(request)).toBeNull();
});

test('navigation needs the wheels, their directions and the gear', () => {
  const { ids, ...gm } = profile('gm/global-a/gm_global_a_powertrain_generated');
  const names = navigationIds({ ids, ...gm }).map(id => ids.get(id)?.msg);
  expect(names).toEqual(['EBCMWheelSpdFront', 'EBCMWheelSpdRear', 'ECMPRDNL2']);
});

test('fields in parts, with a sign or with labels are read as the car means them', () => {
  // The counts fill 12 bits each, 0x064 and 0x0c8; their sum of 300 comes out halved.
  const pacifica = profile('chrysler/stellantis/chrysler_pacifica_2017_hybrid_generated');
  // Left 100 and right 200 counts of 0.071028 m/s.
  expect(pacifica.speed[1].read([0x06, 0x40, 0x0c, 0x80, 0, 0, 0, 0])).toBeCloseTo(150 * 0.071028);

  // Only bit 0x20 of the fourth byte differs, and it flips the sign.
  const golf = profile('volkswagen/mqb/vw_mqb');
  const [steer] = golf.steer;
  const angle = [0, 0, 0x64, 0, 0, 0, 0, 0];
  expect(steer.read([0, 0, 0x64, 0x20, 0, 0, 0, 0])).toBe(-steer.read(angle));

  const bmw = profile('bmw/e9x/bmw_e9x_e8x');
  // A value without a known gear, here 0, gives null.
  const gears = [0, 1, 2, 4, 8].map(raw => bmw.gear[0].read([raw, 0, 0, 0, 0, 0]).gear);
  expect(gears).toEqual([null, 'P', 'R', 'N', 'D']);
});
