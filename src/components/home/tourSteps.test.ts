import { expect, it } from 'vitest';
import { cardPlace, tourSteps } from './tourSteps';

const PHONE = { x: 0, y: 0, w: 390, h: 844 };
const status = { x: 14, y: 10, w: 362, h: 56 };
const follow = { x: 324, y: 700, w: 52, h: 52 };
const toolbar = { x: 14, y: 764, w: 362, h: 72 };

it('explains six parts of the screen, or those that are there', () => {
  const steps = tourSteps({ window: PHONE, status, follow, toolbar });
  expect(steps.map(({ title, hole: { x, y, w, h } }) => [title, x, y, w, h])).toEqual([
    ['tourStatusTitle', 8, 4, 374, 68],
    ['tourDotTitle', 125, 352, 140, 140],
    ['tourHoldTitle', expect.closeTo(234.8), expect.closeTo(240.96), 92, 92],
    ['tourFollowTitle', 316, 692, 68, 68],
    ['tourCarTitle', 134, 766, 122, 68],
    ['tourMoreTitle', 252, 766, 122, 68],
  ]);
  const few = tourSteps({ window: PHONE, status: null, follow, toolbar: null });
  expect(few.map(({ tries }) => tries?.id)).toEqual([undefined, 'hold', 'follow']);
});

it('puts its card where the bright part leaves room', () => {
  expect(cardPlace(status, PHONE)).toEqual({ left: 16, right: 16, top: 82, maxHeight: 746 });
  expect(cardPlace(toolbar, PHONE)).toEqual({ left: 16, right: 16, bottom: 96, maxHeight: 732 });
  const lying = { ...PHONE, w: 844, h: 390 };
  const beside = { top: 16, maxHeight: 358 };
  expect(cardPlace({ x: 560, y: 300, w: 270, h: 72 }, lying)).toEqual({ ...beside, left: 16, right: 300 });
  expect(cardPlace({ x: 14, y: 2, w: 320, h: 56 }, lying)).toEqual({ ...beside, left: 350, right: 16 });
});
