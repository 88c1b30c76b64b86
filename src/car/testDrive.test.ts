/*
 * Tries TestDrive with the routes of a small valley and a clock that the tests move by hand. The
 * points that it shows become the rig's position, which closes a loop: a route begins a drive, the
 * drive moves the position, and guidance follows it to the end. The tests read the points, the
 * running timers and the notes.
 */
import { expect, it } from 'vitest';
import type { DrivePoint } from '../devtools/drive/routeDrive';
import { haversineM } from '../nav/geo/geodesy';
import { RouteRig } from '../services/routing/testing/routeRig';
import { valley } from '../services/routing/testing/valley';
import { TEST_DRIVE_STEP_MS, TestDrive } from './testDrive';

const { at } = valley;

/** An app in a car that stands at A, and shows the test drive's car instead. */
function createRig() {
  const rig = new RouteRig(valley.bytes);
  rig.show(at.A, { speedMps: 0 });
  const notes: string[] = [];
  const dots: (DrivePoint | null)[] = [];
  // Holds a callback from every() until its unsubscribe is called, so an empty set means that no
  // drive is being stepped.
  const timers = new Set<() => void>();
  const drive = new TestDrive({
    routes: rig.routes,
    show(dot) {
      dots.push(dot);
      // Null ends the test drive, and the position goes back to A, where the real car stands.
      rig.show(dot ?? at.A, { speedMps: dot?.speedMps, headingRad: dot?.headingRad });
    },
    every(ms, run) {
      expect(ms).toBe(TEST_DRIVE_STEP_MS);
      timers.add(run);
      return () => void timers.delete(run);
    },
    nowMs: () => rig.nowMs,
    note: text => void notes.push(text),
  });
  const pass = (seconds: number, stepS = TEST_DRIVE_STEP_MS / 1000) => {
    // The clock moves before the timers run, as a drive measures the time passed by nowMs. At the
    // usual step pass(10) makes 40 rounds of 0.25 s, while pass(60, 60) makes a single one.
    for (let s = 0; s < seconds; s += stepS) {
      rig.wait(stepS);
      for (const run of timers) run();
    }
  };
  const leadTo = (name: string) => {
    rig.routes.start({ ...at[name], name });
    rig.wait();
  };
  return { rig, drive, notes, dots, timers, pass, leadTo, dot: () => dots.at(-1)! };
}

it('drives each route to its end, and gives the real position back', () => {
  const { rig, drive, notes, dots, timers, pass, leadTo, dot } = createRig();
  // Stopping what is off and starting what is on must do nothing: the notes at the end hold one
  // "on" and one "off".
  drive.stop();
  drive.start();
  drive.start();
  expect(dots).toEqual([]);
  leadTo('Z');
  pass(10);
  expect(dot().speedMps).toBeGreaterThan(10);

  rig.routes.chooseAlternative(0);
  // The new plan shows its first point at once, so the last but one is where the car was on the
  // old plan.
  const before = dots.at(-2)!;
  expect(haversineM(before, dot())).toBeLessThan(20);
  // The drive takes its own timer away when it arrives, which ends this loop.
  while (timers.size > 0) pass(10);
  expect(rig.snapshot!.guidance!.state).toBe('arrived');
  expect(dot()).toMatchObject({ arrived: true, speedMps: 0 });

  leadTo('Y');
  pass(10);
  expect(dot().lon).toBeGreaterThan(at.Z.lon);
  rig.routes.stop();
  // Without a route the car stands where it was and its timer is gone, but the test drive is still
  // on until it is stopped.
  expect([dot().speedMps, timers.size]).toEqual([0, 0]);
  drive.stop();
  expect([dot(), drive.on]).toEqual([null, false]);
  expect(notes).toEqual([
    'test drive on: each route is driven along',
    expect.stringMatching(/^test drive: along \d+ m of route$/),
    expect.stringMatching(/^test drive: along \d+ m of route, from where it was$/),
    "test drive: at the route's end",
    expect.stringMatching(/, from where it was$/),
    'test drive off',
  ]);
});

it('doesn’t leap after the app was held back', () => {
  const { drive, pass, leadTo, dot } = createRig();
  drive.start();
  leadTo('Z');
  pass(30);
  const before = dot();
  pass(60, 60);
  // The single step of 60 s counts as the longest allowed, 5 s, so at 14 m/s the car stays within
  // 70 m.
  expect(haversineM(before, dot())).toBeLessThan(5 * 14);
});
