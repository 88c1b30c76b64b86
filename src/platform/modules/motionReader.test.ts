import { expect, test } from 'vitest';
import { MotionReader } from './motionReader';

/** A phone in portrait on a dashboard holder, leaning back by 30°, in a car that speeds up by 1 m/s². */
const TILT = { beta: 60, gamma: 0 };
const G = 9.81;
const [sin, cos] = [Math.sin(Math.PI / 3), Math.cos(Math.PI / 3)];

const event = (sign: number) => {
  const axes = (x: number, y: number, z: number) => ({ x: sign * x, y: sign * y, z: sign * z });
  return {
    rotationRate: { alpha: 0, beta: 0, gamma: 90 },
    acceleration: axes(0, cos, -sin),
    accelerationIncludingGravity: axes(0, G * sin + cos, G * cos - sin),
  };
};

test.each([
  ['the standard', 1],
  ['the opposite', -1],
])('reads the same from accelerations in %s sign', (_, sign) => {
  const reader = new MotionReader();
  reader.orient(TILT);
  reader.read(event(sign), 5000);
  expect(reader.knowsSign).toBe(false);
  // Far from the phone's true tilt it decides nothing.
  reader.orient({ beta: -30, gamma: 0 });
  expect(reader.knowsSign).toBe(false);
  reader.orient(TILT);
  expect(reader.read(event(sign), 5000)).toEqual({
    tUs: 5000,
    gyro: [0, 0, Math.PI / 2],
    userAccel: [0, -cos, sin].map(part => expect.closeTo(part)),
    gravity: [0, -G * sin, -G * cos].map(part => expect.closeTo(part)),
  });
});

test.each([
  ['without a gyroscope', { alpha: null, beta: null, gamma: null }],
  ['whose gyroscope is out of order', { alpha: 0, beta: Number.NaN, gamma: 0 }],
])('a phone %s gives nothing', (_, rotationRate) => {
  expect(new MotionReader().read({ ...event(1), rotationRate }, 5000)).toBeNull();
});
