import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchHolds } from './holding';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const HOLD_MS = 500;
const DOWN = { x: 100, y: 100, timeStamp: 0 };

type Holds = ReturnType<typeof watchHolds>;

it.each<[does: string, heard: (holds: Holds) => void, isHold: boolean]>([
  ['rests', () => {}, true],
  ['has long moved', holds => holds.move({ x: 130, y: 100, timeStamp: 40 }), false],
  ['has tapped', holds => holds.up({ ...DOWN, timeStamp: 80 }), false],
  ['has rested and left', holds => holds.up({ ...DOWN, timeStamp: 640 }), true],
  ['scrolls the page', holds => holds.forget(), false],
])('tells what a finger does that %s, when a page is too busy to draw', (_, heard, isHold) => {
  const frames: (() => void)[] = [];
  const page = {
    setTimeout,
    clearTimeout,
    requestAnimationFrame: (draw: () => void) => frames.push(draw),
    cancelAnimationFrame: (frame: number) => delete frames[frame - 1],
  } as unknown as Window;
  const onHold = vi.fn();
  const holds = watchHolds(HOLD_MS, page);
  holds.down(DOWN, onHold);
  vi.advanceTimersByTime(2 * HOLD_MS);
  expect(onHold).not.toHaveBeenCalled();
  heard(holds);
  frames.forEach(draw => {
    draw();
  });
  expect(onHold).toHaveBeenCalledTimes(isHold ? 1 : 0);
});
