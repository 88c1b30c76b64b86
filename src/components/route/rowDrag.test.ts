import { expect, test } from 'vitest';
import { RowDrag } from './rowDrag';
import type { RowPlaces } from './stopOrder';

const KEYS = ['fuel', 'café', 'destination'];
const DRAWN = [0, 64, 128].map(top => ({ top, height: 56 }));

function dragList(places: RowPlaces = DRAWN) {
  const told: unknown[] = [];
  const drag = new RowDrag({
    keys: () => KEYS,
    places: () => places,
    move: (...move) => told.push(move),
    onDragging: on => told.push(on),
  });
  return { drag, told, shifts: () => KEYS.map((_, i) => drag.shiftOf(i)) };
}

test('rows make room for the dragged one, which then takes its new place', () => {
  const { drag, told, shifts } = dragList();
  drag.begin(2);
  drag.follow(-70);
  expect([shifts(), drag.offset.get()]).toEqual([[0, 64, 'dragged'], -70]);
  drag.follow(-140);
  expect(shifts()).toEqual([64, 64, 'dragged']);
  drag.drop();
  expect([shifts(), drag.offset.get()]).toEqual([[0, 0, 0], 0]);
  expect(told).toEqual([true, false, ['destination', -2]]);
});

test('a drag that was ended moves nothing, however far the finger goes on', () => {
  const { drag, told } = dragList();
  drag.begin(0);
  drag.follow(70);
  drag.end();
  drag.follow(140);
  drag.drop();
  expect(told).toEqual([true, false]);
});

test('nothing can be dragged before all rows are drawn', () => {
  const { drag, told } = dragList([DRAWN[0], DRAWN[1], undefined]);
  drag.begin(0);
  drag.follow(70);
  drag.drop();
  expect(told).toEqual([]);
});
