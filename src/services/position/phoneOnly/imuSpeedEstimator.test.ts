/*
 * Drives a simulated car through a small drawn town and checks what the estimator makes of the
 * phone's motion sensors against the true speed. One helper runs the simulation, feeds the samples
 * in order to a fresh estimator and pairs its readings with the truth. It also returns the mount
 * learned by the end, which some tests hand to a second drive as the stored one.
 */
import { expect, it } from 'vitest';
import { drawnGraph } from '../../../../maps/graph/drawn';
import { LocalFrame } from '../../../nav/geo/frame';
import { memorySource } from '../../../nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import { type DriveOptions, routeThrough, simulateDrive } from '../../../nav/mapmatch/sim/drive';
import { ImuSpeedEstimator, type ImuSpeedReading } from './imuSpeedEstimator';
import type { PhoneMount } from './phoneMount';

const TOWN = drawnGraph(
  `
  A--------B------C
  |        |      |
  |        |      |
  D--------E------F
  |        |      |
  G--------H------I
  `,
  { metres: 30 },
);

/** Drives through the town. Gives the readings of each tenth of a second beside the true speed. */
function drive(options: DriveOptions = {}, stored: PhoneMount | null = null) {
  const graph = new TiledRoadGraph(memorySource(TOWN.bytes), new LocalFrame(TOWN.at.A));
  // The route bends right at B and E and left at D, G and I, which gives the estimator turns to
  // learn the mount from.
  const { inputs, truth } = simulateDrive(graph, routeThrough(graph, [...'ABEDGHIFC'].map(TOWN.node)), {
    seed: 6,
    ...options,
  });
  const estimator = new ImuSpeedEstimator({}, {}, stored);
  const moments: (ImuSpeedReading & { atS: number; trueMps: number; locked: boolean })[] = [];
  inputs.forEach(input => {
    if (!('imu' in input)) return;
    // Samples that are not kept below must pass through here too, as the estimator integrates from
    // one to the next.
    const reading = estimator.process(input.imu);
    const atS = (input.tUs - truth.startUs) / 1e6;
    // The truth holds 100 speeds per second: a sample at 2.5 s reads entry 250, and is kept
    // because 250 divides by 10.
    const i = Math.round(atS * 100);
    const trueMps = truth.speedMps[i];
    if (i % 10 === 0) moments.push({ ...reading, atS, trueMps, locked: estimator.mount !== null });
  });
  return { moments, mount: estimator.mount };
}

it('finds out how the phone sits, and then how fast the car is', () => {
  const { moments, mount } = drive();
  const lockedAt = moments.findIndex(({ locked }) => locked);
  expect(moments[lockedAt].atS).toBeLessThan(60);
  const errors = moments
    .slice(lockedAt)
    .map(({ speedMps, trueMps }) => Math.abs(speedMps! - trueMps))
    .sort((a, b) => a - b);
  expect(errors[Math.floor(errors.length / 2)]).toBeLessThan(1.5);

  // The next drive with the same car knows its speed from the first metres on.
  const again = drive({}, mount).moments;
  const early = again.filter(({ atS, trueMps }) => atS < 15 && trueMps > 3);
  // Keeps the loop below from passing on an empty list.
  expect(early.length).toBeGreaterThan(10);
  for (const { speedMps, trueMps } of early) expect(Math.abs(speedMps! - trueMps)).toBeLessThan(2);
});

it('stands when the car stands, and only then', () => {
  const { moments } = drive();
  const standing = moments.filter(({ trueMps }) => trueMps === 0);
  const wrong = moments.filter(({ stopped, trueMps }) => stopped && trueMps > 0.5);
  // A stop is only noticed after the phone has lain quiet for a while, so part of the standing
  // time is missed.
  expect(standing.filter(({ stopped }) => stopped).length).toBeGreaterThan(0.3 * standing.length);
  expect(wrong).toHaveLength(0);
  for (const { stopped, speedMps } of moments) if (stopped) expect(speedMps).toBeCloseTo(0, 0);
});

it('forgets the mount when the phone is put back another way', () => {
  const { moments } = drive({ phone: { pickedUpS: [60] } });
  const changes = moments.filter(({ locked }, i) => i > 0 && locked !== moments[i - 1].locked);
  // Learned, dropped and learned again, with no flicker in between.
  expect(changes.map(({ locked }) => locked)).toEqual([true, false, true]);
  expect(changes[1].atS).toBeGreaterThan(65);
});

it('tells backing out of a parking space from driving off', () => {
  // The second leg ends 8 m before the first one does, so the car backs up. The stands matter:
  // direction is only open again after a stop.
  const legs = [
    { toM: 60, thenStandS: 4 },
    { toM: 52, thenStandS: 4 },
    { toM: 400, thenStandS: 0 },
  ];
  const { mount } = drive();
  const { moments } = drive({ legs, phone: { roadAccelNoise: 1.5 } }, mount);
  const backing = moments.filter(({ trueMps }) => trueMps < -1.5);
  expect(backing.length).toBeGreaterThan(20);
  // At 1.5 m/s the car is past `reverseStartMps`, so the direction must be settled.
  for (const { direction, speedMps } of backing) {
    expect(direction).toBe(-1);
    expect(speedMps).toBeLessThan(-0.8);
  }
  expect(moments[moments.length - 1].direction).toBe(1);
});
