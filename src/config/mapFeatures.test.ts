/*
 * Checks the shapes drawn round the car by measuring them back on the ground: distances and
 * bearings from the car to the points of each ring.
 */
import { expect, test } from 'vitest';
import { bearingRad, haversineM } from '../nav/geo/geodesy';
import { hypothesisFeatures, sectorFeature } from './mapFeatures';

const car = { lat: 46.4448, lon: 30.7464 };
const placeOf = ([lon, lat]: number[]) => ({ lat, lon });

test('a sector opens round its bearing and closes at its tip', () => {
  const sector = { bearingRad: 1, halfAngleRad: 0.25, radiusM: 28 };
  const [tip, ...arc] = sectorFeature(car, sector).geometry.coordinates[0].map(placeOf);
  expect([tip, arc.pop()]).toEqual([car, car]);
  // A half angle of 0.25 rad is about 14 degrees, which would give 4 steps; the minimum of 8
  // applies, hence 9 points.
  expect(arc).toHaveLength(9);
  for (const place of arc) expect(haversineM(car, place)).toBeCloseTo(28, 3);
  expect(bearingRad(car, arc[0])).toBeCloseTo(0.75, 5);
  expect(bearingRad(car, arc[8])).toBeCloseTo(1.25, 5);
});

test('each cluster of the map matcher gets a ring that can be seen, with its share above', () => {
  // The cast allows a cluster with only the fields that are read here.
  const cluster = { ...car, weight: 0.456, spreadM: 1 } as Parameters<typeof hypothesisFeatures>[0][0];
  const { rings, labels } = hypothesisFeatures([cluster]);
  const ring = rings.features[0].geometry.coordinates[0].map(placeOf);
  const [label] = labels.features;
  expect(label.properties).toEqual({ label: '46%' });
  expect(placeOf(label.geometry.coordinates)).toEqual(ring[0]);
  // The label sits at bearing 0, so it has to meet the ring's northernmost point.
  expect(ring[0].lat).toBe(Math.max(...ring.map(({ lat }) => lat)));
  // The spread of 1 m is raised to the smallest ring of 3 m.
  expect(haversineM(car, ring[7])).toBeCloseTo(3, 3);
});
