/*
 * Checks that remembered places repeat the car's moves from their own headings, follow a shift of
 * origin and report a plausible reach.
 */
import { expect, test } from 'vitest';
import { OtherPlaces } from './otherPlaces';
import { Particles } from './particles';

test('other places drive and turn as the car does, so one that faces another way gets ever farther off', () => {
  const cloud = new Particles(2);
  cloud.e.set([0, 300]);
  cloud.psi.set([0, Math.PI / 2]);
  cloud.w.set([0.5, 0.5]);
  const places = new OtherPlaces(cloud);
  const drive = (dsM: number, dpsiRad: number, reverse = false) => places.drive({ dsM, dpsiRad, reverse });
  drive(100, 0);
  drive(0, Math.PI / 2);
  drive(50, 0);
  drive(10, 0, true);
  // North and then east; east and then south.
  expect([...places.e]).toEqual([expect.closeTo(40), expect.closeTo(400)]);
  expect([...places.n]).toEqual([expect.closeTo(100), expect.closeTo(-40)]);
  // The new origin falls on the first place, which leaves the second at (360, −140), about 386 m
  // away.
  places.shift(40, 100);
  expect(places.reachM(0, 0)).toBeGreaterThan(Math.hypot(360, 140));
  expect(places.reachM(0, 0)).toBeLessThan(1.2 * Math.hypot(360, 140));
});
