/*
 * Drives the emulated car on simulated time and checks the speeds, ignition and CAN bytes it
 * gives. One `SimulatedTime` is both the link's clock and the wall clock, so car and adapter stay
 * in step. A profile has to be set before `create`, because the connect in there reads it once.
 */
import { afterEach, expect, test } from 'vitest';
import { CanMonitorCollector } from '../../vehicle/monitor/collector';
import { SimulatedTime } from '../../vehicle/virtualClock';
import { parseHeadingProfile, parseSpeedProfile, profileAt, profileRate } from './driveProfile';
import { DrivingEmulator, driveProfileNext, type RoadDrive } from './drivingEmulator';
import { mazdaFrame } from './mazdaFrames';

// The next drive is module state: left set, it would replace the built-in cycle or the road in
// later tests.
afterEach(() => driveProfileNext(null));

function create(id = 'emulator:stn', roadDrive: RoadDrive | null = null) {
  const time = new SimulatedTime();
  const emulator = new DrivingEmulator(id, time, () => roadDrive, time);
  void emulator.connect();
  /** The speeds at these seconds after the connect. */
  const speedsAt = async (...seconds: number[]) => {
    const speeds: number[] = [];
    const startUs = 1_000_000;
    for (const second of seconds) {
      // Seconds count from the connect, not from the last reading, so they must rise, also across
      // calls: 5 and 17.5 run 5000 ms, then 12,500 ms. The speed read is that of the latest 200 ms
      // step.
      await time.run(second * 1000 - (time.nowUs() - startUs) / 1000);
      speeds.push(Math.round(emulator.vehicle.speedKph));
    }
    return speeds;
  };
  return { time, emulator, speedsAt };
}

const hexOf = (bytes: number[] | null) => Buffer.from(bytes ?? []).toString('hex');

test('reads drive profiles', () => {
  const profile = parseSpeedProfile('0:0,10:50, 60:50,70:0')!;
  expect([-1, 5, 10, 65, 99].map(seconds => profileAt(profile, seconds))).toEqual([0, 25, 50, 25, 0]);
  // At a point the rate is that of the stretch beginning there, so 10 s gives 0, not 5.
  expect([0, 10, 65, 70].map(seconds => profileRate(profile, seconds))).toEqual([5, 0, -5, 0]);
  for (const text of ['', '0:0', '0:0,0:50', '0:0,10', '0:0,10:x'])
    expect(parseHeadingProfile(text)).toBeNull();
  expect(parseSpeedProfile('0:0,10:-5')).toBeNull();
  expect(parseHeadingProfile('0:0,10:-5')).toEqual([
    [0, 0],
    [10, -5],
  ]);
});

test('drives the built-in cycle, the second time a little faster', async () => {
  const { emulator, speedsAt } = create();
  expect(await speedsAt(5, 17.5, 40, 55, 70, 94.9, 95.1)).toEqual([0, 60 / 2, 62, 30, 0, 40, 0]);
  expect(emulator.vehicle).toMatchObject({ ignition: true, rpm: 800 });
  await speedsAt(110);
  expect(emulator.vehicle.ignition).toBe(false);
  expect(await speedsAt(160)).toEqual([72]);
});

test('follows a given profile from its start time, wheels included', async () => {
  driveProfileNext(
    [
      [0, 0],
      [10, 50],
    ],
    [
      [0, 0],
      [10, 90],
    ],
    1_700_000_001_000 - 5000,
  );
  const { emulator, speedsAt } = create();
  // The profile began 5 s before the connect, so the step at 0.2 s reads it at 5.2 s: 26 km/h.
  expect(await speedsAt(0.3, 4, 60)).toEqual([26, 45, 50]);
  expect(emulator.vehicle).toMatchObject({ ignition: true, rpm: 800 + 25 * 50 });
  // Behind the heading profile the car goes straight on.
  expect(hexOf(emulator.carFrame(0x215))).toBe('3a98'.repeat(4));
});

test('sends the wheel speeds of its motion', () => {
  const standing = { speedKph: 0, yawRad: 1 };
  // 0x215 carries four wheel speeds in hundredths of km/h plus 10,000: 0x2710 is a standstill,
  // whatever the yaw rate.
  expect([0x215, 0x202, 0x228].map(id => hexOf(mazdaFrame(id, standing)))).toEqual([
    '2710271027102710',
    '0000000000000000',
    '0400000000000000',
  ]);
  // A positive rate turns left: the first wheel runs at 49.72 km/h, the second at 50.30.
  expect(hexOf(mazdaFrame(0x215, { speedKph: 50, yawRad: 0.1 }))).toBe('3a7c3ab63a7b3ab5');
  expect(hexOf(mazdaFrame(0x202, { speedKph: 60, yawRad: 0 }))).toBe('0000177000000000');
  expect(mazdaFrame(0x7e8, standing)).toBeNull();
});

/** The frames that the car sends on from now. */
async function listenTo(id: string) {
  const { time, emulator } = create(id);
  await time.run(100);
  void emulator.exchange('ATH1', 100);
  await time.run(100);
  const heard = new CanMonitorCollector(3);
  emulator.onUnsolicited((text, rxUs) => heard.push(text, rxUs));
  await emulator.writeRaw('STM');
  return { time, heard };
}

// The last two ids are not in the emulator's table, so both get the genuine profile, which
// broadcasts nothing.
test.each([
  ['emulator:stn', 125],
  ['emulator:genuine', 0],
  ['emulator:other', 0],
])('%s broadcasts %i frames a second', async (id, expected) => {
  const { time, heard } = await listenTo(id);
  await time.run(1000);
  expect(heard.frameCount).toBe(expected);
});

test('a pause of the app is no more than five seconds to the car', async () => {
  const { time, heard } = await listenTo('emulator:stn');
  await time.run(1000);
  time.skip(30_000);
  await time.run(1000);
  // One second before the skip, five of its thirty, one after it.
  expect(heard.frameCount).toBe(7 * 125);
});

test('a drive on the road takes over while the car stands, and is asked again until it can', async () => {
  let refusals = 3;
  const attemptsS: number[] = [];
  const road: RoadDrive & { begun: boolean } = {
    begun: false,
    begin(nowMs) {
      attemptsS.push((nowMs - 1_700_000_001_000) / 1000);
      // Counts 3, 2 and 1 refuse and 0 accepts, so the fourth attempt succeeds. Until then the car
      // stands in its 20 s head start, and attempts lie 2 s apart.
      road.begun = refusals-- === 0;
      return road.begun;
    },
    at: (_, cruiseKph) => ({ speedKph: cruiseKph, yawRad: 0.1 }),
    stop() {
      road.begun = false;
    },
  };
  const { emulator, speedsAt } = create('emulator:stn', road);
  expect(await speedsAt(5, 7, 155)).toEqual([0, 60, 70]);
  expect(attemptsS).toEqual([0.2, 2.2, 4.2, 6.2]);
  await emulator.disconnect();
  expect(road.begun).toBe(false);
});
