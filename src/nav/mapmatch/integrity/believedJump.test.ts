import { expect, it } from 'vitest';
import { BelievedJump } from './believedJump';

it.each([
  ['the same way back', true, { e: -290, n: 40 }, true],
  ['elsewhere', true, { e: 300, n: 0 }, false],
  ['back before the first one was believed', false, { e: -300, n: 0 }, false],
])('after fixes jumped 300 m east, sees a jump %s undo that: %s', (_, proved, jump, undone) => {
  const believed = new BelievedJump();
  expect(believed.isUndoneBy({ e: 300, n: 0 })).toBe(false);
  believed.end(proved);
  expect(believed.isUndoneBy(jump)).toBe(undone);
});
