/*
 * Checks the geometry helpers against each other and against known places. Flat metres are
 * compared with great-circle distance, a bearing and distance are walked to see whether they reach
 * the target, and `wrap` is held against its formula without the shortcut. Results that must agree
 * to the last bit use exact comparison, the others a tolerance.
 */
import { describe, expect, it } from 'vitest';
import { wrap } from './angle';
import { insideUkraine, UKRAINE_BORDER } from './border';
import { LocalFrame } from './frame';
import { bearingRad, circlePolygon, destinationAtBearing, haversineM } from './geodesy';

/**
 * π / 180 × 6,371,000 m, finer than the rounded constant in `frame.ts`.
 */
const DEGREE_M = 111194.93; // one degree of latitude
const kyiv = { lat: 50.45, lon: 30.52 };

describe('LocalFrame', () => {
  it('measures metres as the sphere does near its origin, and converts back', () => {
    const frame = new LocalFrame(kyiv);
    const p = { lat: 50.463, lon: 30.495 };
    const [e, n] = frame.toEnu(p);
    expect(e).toBeLessThan(0);
    expect(n).toBeGreaterThan(0);
    // Zero digits allow a difference below 0.5 m, here over about 2.3 km.
    expect(Math.hypot(e, n)).toBeCloseTo(haversineM(kyiv, p), 0);
    expect(frame.toCoordinate(e, n).lat).toBeCloseTo(p.lat, 10);
    expect(frame.toCoordinate(e, n).lon).toBeCloseTo(p.lon, 10);
  });

  it('gives the same metres to the last bit for a line as for each of its points', () => {
    const frame = new LocalFrame(kyiv);
    // The fifth number is a longitude without a latitude: `toEnuArray` skips it, and the last slot
    // of `out` keeps its initial 0.
    const line = [30.512345, 50.451234, 30.498765, 50.449876, 30.5];
    const out = new Float64Array(5);
    frame.toEnuArray(line, out);
    expect([...out]).toEqual([
      ...frame.toEnu({ lon: line[0], lat: line[1] }),
      ...frame.toEnu({ lon: line[2], lat: line[3] }),
      0,
    ]);
  });
});

describe('geodesy', () => {
  // The eastward bearing is a little under π/2, by about 0.0067 rad: half of 1° of longitude times
  // sin 50°.
  it.each([
    ['north', { lat: 51, lon: 30 }, 0, DEGREE_M],
    ['south, as π and not −π', { lat: 49, lon: 30 }, Math.PI, DEGREE_M],
    ['east, leaving towards the pole', { lat: 50, lon: 31 }, 1.5641, 71474],
    ['west', { lat: 50, lon: 29 }, -1.5641, 71474],
  ])('measures bearing and distance to the %s and finds the way back', (_, to, bearing, distance) => {
    const from = { lat: 50, lon: 30 };
    expect(bearingRad(from, to)).toBeCloseTo(bearing, 4);
    // The ratio makes the tolerance relative: 0.000005 of 71,474 m is about 0.36 m.
    expect(haversineM(from, to) / distance).toBeCloseTo(1, 5);
    const reached = destinationAtBearing(from, bearingRad(from, to), haversineM(from, to));
    expect(reached.lat).toBeCloseTo(to.lat, 9);
    expect(reached.lon).toBeCloseTo(to.lon, 9);
  });

  it('draws a closed circle of at least eight sides at the given distance', () => {
    // Three segments are raised to eight, and a ninth point closes the ring.
    const [ring] = circlePolygon(kyiv, 250, 3).geometry.coordinates;
    expect(ring).toHaveLength(9);
    // The last point is calculated at bearing 2π, not copied from the first, so the two may differ
    // in the last bits.
    expect(ring[8][0]).toBeCloseTo(ring[0][0], 9);
    for (const [lon, lat] of ring) expect(haversineM(kyiv, { lat, lon })).toBeCloseTo(250, 4);
  });
});

it('folds angles to the bits of the plain formula, and a direction due south to one number', () => {
  const plain = (angle: number) => angle - 2 * Math.PI * Math.floor((angle + Math.PI) / (2 * Math.PI));
  // From −10 to 9.99 in steps of 0.01, which covers both the shortcut and several turns beyond it.
  const angles = Array.from({ length: 2000 }, (_, i) => (i - 1000) / 100);
  // The shortcut ends at 3.14, and just below π the sum inside the formula can round.
  for (const edge of [3.14, Math.PI, Math.PI - 4e-16]) angles.push(edge, -edge);
  for (const angle of angles) expect(wrap(angle)).toBe(plain(angle));
  // (π + π) / 2π is 1, so one full turn is taken off and −π remains.
  expect(wrap(Math.PI)).toBe(-Math.PI);
});

describe('the border', () => {
  it.each([
    ['Kyiv', 50.45, 30.52, true],
    ['Lviv', 49.84, 24.03, true],
    ['Kharkiv', 49.99, 36.23, true],
    ['Odesa', 46.48, 30.73, true],
    ['Sevastopol', 44.6, 33.52, true],
    ['Donetsk', 48.0, 37.8, true],
    ['Luhansk', 48.57, 39.31, true],
    ['Zmiinyi Island', 45.255, 30.204, true],
    ['Chisinau', 47.01, 28.86, false],
    ['Minsk', 53.9, 27.57, false],
    ['Belgorod', 50.6, 36.6, false],
    ['the sea south of Crimea', 43.5, 33.5, false],
  ])('%s', (_, lat, lon, inside) => {
    expect(insideUkraine({ lat, lon })).toBe(inside);
  });

  it('is one closed ring', () => {
    const [ring, ...others] = UKRAINE_BORDER;
    expect(others).toEqual([]);
    // The repeated first point adds an edge of no length, which `insideRing` skips because both
    // ends have the same latitude.
    expect(ring.slice(-2)).toEqual(ring.slice(0, 2));
  });
});
