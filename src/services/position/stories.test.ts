import { beforeEach, expect, test, vi } from 'vitest';
import { recordedMinute } from '../../../bench/recordedMinute';
import type { LatLon } from '../../nav/geo/frame';
import { haversineM } from '../../nav/geo/geodesy';
import { inProcessLink } from '../../nav/mapmatch/host/inProcessLink';
import { TOWN } from '../../nav/mapmatch/host/testing/sampleDrive';
import { WorkerNavigatorHost } from '../../nav/mapmatch/host/workerHost';
import { createCarRig, VIN } from './testing/carRig';
import { drive, parkedAtB, townMap } from './testing/town';
import { quantile } from './testing/wholeDrive';

const { B, C, D, F } = TOWN.at;
const MOSCOW = { lat: 55.97, lon: 37.41 };

const apart = (a: LatLon | null, b: LatLon) => (a ? haversineM(a, b) : Number.NaN);

beforeEach(() => {
  vi.restoreAllMocks();
});

test('parked, walked away, came back', () => {
  const rig = parkedAtB();
  rig.walk(B, D);
  expect(apart(rig.dot(), D)).toBeLessThan(10);
  expect(apart(rig.service.getParkedCar(), B)).toBeLessThan(15);
  expect(rig.dot().waitingForCar).toBe(true);

  // Overnight the phone is at home, and the app is opened there: the fixes are the phone's, the car stays.
  rig.restart(8 * 3600);
  expect(rig.told('nav mode')).toEqual(['nav mode dr (parked pose, 484 min old)']);
  rig.pass(30, () => rig.fix(D));
  expect(rig.told('nav parked pose')).toEqual([
    expect.stringMatching(/^nav parked pose rejected: fix \d+ m away/),
    "nav parked pose kept in storage: the car isn't answering, so the fix is the phone's",
  ]);
  expect(apart(rig.service.getParkedCar(), B)).toBeLessThan(15);

  // In the car, in an underground garage.
  rig.pass(90, untilUs => rig.feel(untilUs, 1));
  rig.setEngine('engine-running');
  expect(rig.told('nav restart')).toHaveLength(1);
  const { errorsM, sources } = rig.drive(drive('BAD'), input => !('fix' in input));
  expect(Math.max(...errorsM.slice(10))).toBeLessThan(25);
  expect(sources).toContain('dr');
  expect(rig.service.getParkedCar()).toBeNull();
});

test('at a red light the dot rests, and drives off with the car', () => {
  const rig = createCarRig();
  rig.setEngine('engine-running');
  rig.drive(drive('ABEFCB'));
  rig.pass(5, () => rig.say(0));
  const { lat, lon } = rig.dot();
  let published = 0;
  rig.service.subscribe(() => published++);
  rig.pass(20, untilUs => {
    rig.feel(untilUs, 0);
    rig.say(0);
    // What satellites tell of a standing car wanders.
    if (untilUs % 1_000_000 === 0) rig.fix({ lat: lat + 2e-6 * Math.sin(untilUs), lon });
  });
  expect(rig.dot()).toMatchObject({ lat, lon });
  expect(published).toBeLessThanOrEqual(11);
  rig.pass(1, untilUs => {
    rig.feel(untilUs, 0);
    rig.say(20);
  });
  expect(apart(rig.dot(), { lat, lon })).toBeGreaterThan(2);
});

test('placed twice, then discarded', () => {
  const rig = parkedAtB();
  const parked = rig.calibration.parkedPose(VIN);
  expect(rig.service.setUserPosition(C, 0)).toBe(true);
  rig.pass(60);
  rig.service.setUserPosition(F, 1);
  expect(rig.dot()).toMatchObject({ ...F, source: 'manual', accuracyM: 10, manual: { asking: false } });
  expect(rig.service.getParkedCar()).toMatchObject(F);
  rig.service.discardManualPosition();
  expect(rig.calibration.parkedPose(VIN)).toEqual(parked);
  expect(apart(rig.service.getParkedCar(), B)).toBeLessThan(15);
  expect(rig.dot().source).toBe('gnss');
});

test('placed by the driver, who walks off and is asked later', () => {
  const rig = parkedAtB();
  rig.service.setUserPosition(F, 1);
  rig.restart(60);
  expect(rig.told('nav mode')).toEqual(['nav mode dr (manual position, 1 min old)']);
  rig.pass(15 * 60);
  expect(rig.dot()).toMatchObject({ ...F, manual: { asking: true } });
  rig.service.answerManual(true);
  expect(rig.dot().manual).toMatchObject({ asking: false });
  rig.service.answerManual(false);
  expect(rig.service.manual).toBeNull();
  expect(rig.calibration.parkedPose(VIN)).toMatchObject(F);
});

test('placed while spoofed satellites had set the clock a year ahead, and asked later all the same', () => {
  const rig = parkedAtB();
  rig.service.setUserPosition(F, 1);
  rig.setClockBack(365 * 24);
  rig.pass(1);
  expect(rig.dot()).toMatchObject({ ...F, manual: { asking: true } });
  rig.service.answerManual(true);
  rig.pass(14 * 60);
  expect(rig.dot().manual).toMatchObject({ asking: false });
});

test('placed in a jam by a driver without an adapter, who drives off', () => {
  const rig = createCarRig();
  rig.forgetCar();
  const trip = drive('BADEF');
  rig.service.setUserPosition(B, 1);
  rig.pass(20);
  expect(rig.dot()).toMatchObject({ source: 'manual', accuracyM: 10 });
  const { errorsM } = rig.drive(trip, input => 'imu' in input);
  expect(rig.dot().source).toBe('manual');
  expect(errorsM.at(-1)).toBeLessThan(2 * rig.dot().accuracyM);
  rig.restart(5);
  rig.pass(1);
  expect(errorsM.at(-1)).toBeLessThan(2 * rig.dot().accuracyM);
  rig.service.answerManual(true);
  expect(rig.dot().accuracyM).toBe(10);
});

test('spoofed while parked', () => {
  const rig = parkedAtB();
  rig.restart(3600);
  rig.setEngine('engine-running');
  const spoofed = {
    satellites: { interference: [{ kind: 'spoofed' as const, fromS: 0, toS: 999, to: MOSCOW }] },
  };
  const { errorsM } = rig.drive(drive('BADEFCB', spoofed));
  expect(Math.max(...errorsM.slice(10))).toBeLessThan(40);
  expect(rig.told('gnss integrity')).toHaveLength(1);
});

test('a cheap phone and a plain adapter keep the car through a jam', () => {
  const rig = createCarRig();
  rig.setEngine('engine-running');
  const cheap = drive('ABEFCBEDA', { phone: { gyroOffset: 0.02 } });
  const { errorsM } = rig.drive(cheap, (input, atS) => !('fix' in input) || atS < 40);
  expect(Math.max(...errorsM.slice(50))).toBeLessThan(60);
});

test('a phone that is picked up leaves the turns to the wheels', () => {
  const rig = createCarRig();
  const held = drive('ABEFCBEDA', { car: { speed: 'wheels' }, phone: { pickedUpS: [100, 115, 130] } });
  let byWheels = 0;
  const { errorsM } = rig.drive(held, (input, atS) => {
    if ('wheels' in input && rig.service.turnsFromWheels()) byWheels++;
    return !('fix' in input) || atS < 95;
  });
  expect(byWheels).toBeGreaterThan(500);
  expect(Math.max(...errorsM.slice(50))).toBeLessThan(40);
});

test('the map switched in mid-drive', () => {
  const { roadGraph, install } = townMap();
  const rig = createCarRig({ roadGraph });
  const { errorsM } = rig.drive(drive('ABEFCBEDA'), (_, atS) => {
    if (atS === 90) install('town:2');
    return true;
  });
  expect(rig.told('mm graph')).toHaveLength(2);
  expect(Math.max(...errorsM.slice(40))).toBeLessThan(20);
  expect(rig.dot().mapMatch).toBeDefined();
});

/** The navigator in a runtime of its own, which can end. */
function mortalNavigator() {
  const link = inProcessLink({
    open: () => 1,
    size: () => TOWN.bytes.length,
    read: (_, offset, length) => TOWN.bytes.slice(offset, offset + length).buffer,
    close() {},
  });
  let isDead = false;
  let tellFailure = (_: string) => {};
  const post: typeof link.post = message => isDead || link.post(message);
  const error = vi.fn();
  return {
    options: {
      navigatorHost: new WorkerNavigatorHost({ ...link, post }, { nowMs: () => 0, error }),
      onNavigatorFailure: (listener: (reason: string) => void) => {
        tellFailure = listener;
      },
      error,
      roadGraph: townMap().roadGraph,
    },
    die(reason?: string) {
      isDead = true;
      if (reason) tellFailure(reason);
    },
  };
}

test.each([
  ['says so', 'out of memory'],
  ['falls silent', undefined],
])('a navigator runtime that ends in mid-drive and %s', (_, reason) => {
  const { options, die } = mortalNavigator();
  const rig = createCarRig(options);
  rig.setEngine('engine-running');
  const { errorsM } = rig.drive(drive('ABEFCBEDA'), (_, atS) => {
    if (atS === 90) die(reason);
    return true;
  });
  expect(rig.told('nav runtime lost')).toEqual([
    `nav runtime lost (${reason ?? 'it no longer answers'}): the navigator goes on in the app's own`,
  ]);
  expect(options.error).toHaveBeenCalledOnce();
  expect(Math.max(...errorsM.slice(-60))).toBeLessThan(15);
  expect(rig.dot().source).toBe('fused');
});

test('the app ends under way, and starts again without satellites', () => {
  const rig = createCarRig({ roadGraph: townMap().roadGraph });
  const legs = [
    { toM: 0, thenStandS: 5 },
    { toM: 350, thenStandS: 5 },
  ];
  const { errorsM } = rig.drive(drive('DEF', { legs }), (input, atS) => {
    if (atS === 20) rig.kill();
    if (atS === 26) rig.open();
    return !('fix' in input) || atS < 20;
  });
  expect(rig.told('nav mode dr')[1]).toMatch(/^nav mode dr \(pose saved while driving, \d+ s old, carried/);
  expect(Math.max(...errorsM.slice(245))).toBeLessThan(20);
});

test('the app ends just after the car has driven off', () => {
  const rig = parkedAtB();
  rig.pass(2);
  rig.setEngine('engine-running');
  let droveOffS = Number.POSITIVE_INFINITY;
  rig.drive(drive('BAD'), (input, atS) => {
    if ('obd' in input && input.obd.rawKph >= 1) droveOffS = Math.min(droveOffS, atS);
    if (atS > droveOffS + 2) rig.kill();
    return true;
  });
  expect(rig.calibration.parkedPose(VIN)!.speedMps).toBeGreaterThan(0);
});

test('a recorded minute: half of it with satellites, half without', () => {
  const { motion, obd, fixes, truth } = recordedMinute();
  const inputs = [...motion, ...obd, ...fixes].sort((a, b) => a.tUs - b.tUs);
  const startUs = inputs[0].tUs;
  const rig = createCarRig();
  const placeAt = (tUs: number) => truth.find(place => place.tUs >= tUs) ?? truth[truth.length - 1];
  const { errorsM } = rig.play(inputs, { startUs, placeAt }, (input, atS) => !('fix' in input) || atS < 30);
  expect(Math.max(...errorsM.slice(50))).toBeLessThan(15);
});

test('a car that tells nothing is followed by the phone, and parked by it', () => {
  const { roadGraph } = townMap();
  const openGraph = roadGraph.current;
  const rig = createCarRig({ roadGraph, openPhoneGraph: openGraph, openLimitGraph: openGraph });
  rig.connect(null);
  rig.service.setPhoneOnly(true);
  const { errorsM, sources } = rig.drive(drive('ABEFCBEDABEFCB'), (input, atS) => {
    if ('fix' in input) return atS < 120;
    return 'imu' in input;
  });
  expect(rig.told('nav phone-only')).toEqual([
    'nav phone-only on',
    'nav phone-only engine on town:1',
    "nav phone-only waits for a start: a GPS fix with a course, or the driver's placing",
    'nav phone-only start (GPS fix ±6 m)',
  ]);
  expect(sources).toContain('dr');
  expect(Math.max(...errorsM.slice(100, 1200))).toBeLessThan(30);
  expect(quantile(errorsM.slice(1200), 0.5)).toBeLessThan(30);
  rig.pass(30);
  expect(apart(rig.calibration.parkedPose('phone'), rig.dot())).toBeLessThan(20);
});

test('the phone gives up roads that it cannot read, until there are others', () => {
  const { roadGraph, install } = townMap();
  const openPhoneGraph = () => {
    const entry = roadGraph.current()!;
    if (entry.key === 'town:1') {
      entry.graph.exits = () => {
        throw new Error('short read at 64');
      };
    }
    return entry;
  };
  const error = vi.fn();
  const rig = createCarRig({ roadGraph, openPhoneGraph, error });
  rig.connect(null);
  rig.service.setPhoneOnly(true);
  rig.drive(drive('ABEFCB'), input => 'imu' in input || 'fix' in input);
  expect(error.mock.calls).toEqual([['phone-only engine stopped: short read at 64']]);
  expect(apart(rig.dot(), B)).toBeLessThan(15);
  install('town:2');
  expect(rig.told('nav phone-only engine')).toEqual([
    'nav phone-only engine on town:1',
    'nav phone-only engine stopped: the road graph cannot be read',
    'nav phone-only engine on town:2',
  ]);
});

test('the dot tells the limit of its road, until the drive is over', () => {
  const { roadGraph } = townMap();
  const rig = createCarRig({ roadGraph, openLimitGraph: roadGraph.current });
  rig.drive(drive('ABEF'));
  expect(rig.dot().speedLimit).toEqual({ kph: 90, tagged: false });
  rig.service.setKeepAlive(false);
  rig.pass(20);
  rig.service.setKeepAlive(true);
  rig.pass(3);
  expect(rig.dot().speedLimit).toBeUndefined();
});
