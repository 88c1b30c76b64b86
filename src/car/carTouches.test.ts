/*
 * Checks how CarTouches turns the steps of fingers into gestures. Each case is a script of steps
 * that a helper parses and feeds to one new instance, with a clock that moves on by itself. The
 * whole list of gestures must match, so a missing, extra or misplaced one fails the case too.
 */
import { expect, it } from 'vitest';
import type { CarMapGesture } from '../platform/modules/carScreen';
import { CarTouches } from './carTouches';

/** One finger a letter, down at its first step and up after its last: "a 0,0 10,0". 20 ms pass at each step. */
function touched(...steps: string[]): CarMapGesture[] {
  const told: CarMapGesture[] = [];
  const touches = new CarTouches(gesture => told.push(gesture));
  steps.forEach((step, i) => {
    const [how, finger, at] = step.split(' ');
    const [x, y] = at.split(',').map(Number);
    // A letter's character code serves as the finger's id. In the throw the finger goes from 50 to
    // 90 between 0 and 40 ms, which makes the 1000 points per second of its fling.
    touches[how as 'down' | 'move' | 'up']({ id: finger.charCodeAt(0), x, y, atMs: 20 * i });
  });
  return told;
}

// The slow drag ends without a fling: only steps less than 100 ms before the lift at 140 ms count,
// 3 points in 60 ms, or 50 points per second.
it.each<[what: string, steps: string[], gestures: CarMapGesture[]]>([
  [
    'a tap, though the finger trembles',
    ['down a 50,50', 'move a 53,50', 'up a 53,50'],
    [{ kind: 'click', x: 53, y: 50 }],
  ],
  [
    'a slow drag',
    [
      'down a 50,50',
      'move a 40,50',
      'move a 39,50',
      'move a 38,51',
      'move a 37,51',
      'move a 36,51',
      'move a 35,51',
      'up a 35,51',
    ],
    [
      { kind: 'scroll', dx: 10, dy: 0 },
      { kind: 'scroll', dx: 1, dy: 0 },
      { kind: 'scroll', dx: 1, dy: -1 },
      ...[1, 1, 1].map(dx => ({ kind: 'scroll' as const, dx, dy: 0 })),
    ],
  ],
  [
    'a throw',
    ['down a 50,50', 'move a 70,50', 'move a 90,50', 'up a 90,50'],
    [
      { kind: 'scroll', dx: -20, dy: 0 },
      { kind: 'scroll', dx: -20, dy: 0 },
      { kind: 'fling', vx: 1000, vy: 0 },
    ],
  ],
  [
    'a pinch, whose last finger drags on',
    ['down a 100,0', 'down b 200,0', 'move b 300,0', 'up b 300,0', 'move a 90,0', 'up a 90,0'],
    [
      { kind: 'scale', factor: 2, x: 200, y: 0 },
      { kind: 'scroll', dx: 10, dy: 0 },
    ],
  ],
])('%s', (_, steps, gestures) => {
  expect(touched(...steps)).toEqual(gestures);
});
