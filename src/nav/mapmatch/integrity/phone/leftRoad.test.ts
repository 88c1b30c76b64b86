import { expect, it } from 'vitest';
import { LeftRoad } from './leftRoad';

const STEP_M = 20;

/** Two kilometres along a road that winds, of which the second one is `strange`. Radians by the metres driven. */
function drive(strange: { phoneTurnsRad?: number; fixesLeadAside?: number }): boolean {
  const left = new LeftRoad();
  let rightM = 0;
  for (let wayM = 0; wayM < 2000; wayM += STEP_M) {
    const { phoneTurnsRad = 0, fixesLeadAside = 0 } = wayM < 1000 ? {} : strange;
    rightM += STEP_M * fixesLeadAside;
    const headingRad = 0.5 * Math.sin(wayM / 300);
    left.note({ headingRad, rightM }, wayM, headingRad + phoneTurnsRad - 1);
  }
  return left.isLeft;
}

it.each([
  ['follow it', {}, false],
  ['drift away from it while the phone follows it', { fixesLeadAside: 0.12 }, true],
  ['take a new road that the phone feels', { phoneTurnsRad: 0.12, fixesLeadAside: 0.12 }, false],
])('watches fixes beside a road: these %s', (_, strange, isLeft) => {
  expect(drive(strange)).toBe(isLeft);
});
