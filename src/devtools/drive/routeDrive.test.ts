import { expect, it } from 'vitest';
import { LocalFrame } from '../../nav/geo/frame';
import { RouteDrive } from './routeDrive';

const frame = new LocalFrame({ lat: 46.48, lon: 30.72 });
const line = (...points: [east: number, north: number][]) =>
  points.map(([east, north]) => frame.toCoordinate(east, north));

/** Drives on until the condition holds; seconds needed. */
function driveUntil(drive: RouteDrive, isReached: () => boolean): number {
  let seconds = 0;
  for (; !isReached() && seconds < 1000; seconds += 0.25) drive.step(0.25);
  return seconds;
}

it('speeds up, keeps its speed, and brakes to a stop at the end', () => {
  const drive = new RouteDrive(line([0, 0], [0, 1000]));
  expect(driveUntil(drive, () => drive.point().speedMps > 13.88)).toBeCloseTo(9.25, 0);
  driveUntil(drive, () => drive.alongM > 990);
  expect(drive.point().speedMps).toBeLessThan(Math.sqrt(3 * 12));
  driveUntil(drive, () => drive.point().arrived);
  expect(drive.step(1)).toMatchObject({ arrived: true, speedMps: 0 });
  expect(drive.alongM).toBe(drive.lengthM);
});

it('takes a corner slowly, however fast it may go, and turns in all as far as the road', () => {
  const drive = new RouteDrive(line([0, 0], [0, 300], [300, 300]));
  drive.cruiseMps = 30;
  let turned = 0;
  let cornerMps = Infinity;
  while (!drive.point().arrived) {
    const { speedMps } = drive.step(0.05);
    turned += drive.yawRate() * 0.05;
    if (Math.abs(drive.alongM - 300) < 1) cornerMps = Math.min(cornerMps, speedMps);
  }
  expect(cornerMps).toBeCloseTo(4.5, 0);
  expect(turned).toBeCloseTo(-Math.PI / 2, 1);
});

it('begins beside the nearest point, no faster than the road there allows', () => {
  const points = line([0, 0], [0, 0], [0, 300], [300, 300]);
  const [start] = line([40, 290]);
  const drive = new RouteDrive(points, start, 20);
  expect(drive.alongM).toBeCloseTo(340, 0);
  const beforeCorner = new RouteDrive(points, line([-5, 299])[0], 20);
  expect(beforeCorner.step(0).speedMps).toBeLessThan(5);
  expect(new RouteDrive(points, line([900, 300])[0]).point()).toMatchObject({ arrived: true });
});

it('stands on a line of one point, and refuses one of none', () => {
  const drive = new RouteDrive(line([0, 0]));
  expect(drive.step(1)).toMatchObject({ headingRad: 0, speedMps: 0, arrived: true });
  expect(() => new RouteDrive([])).toThrow('a route with no points');
});
