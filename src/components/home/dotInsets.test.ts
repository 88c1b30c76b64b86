import { expect, it } from 'vitest';
import { dotInsets } from './dotInsets';

it.each([
  ['leaves the dot where it is between the cards', { top: 290, bottom: 0 }, 0.8, { top: 0, bottom: 0 }],
  ['lifts it above a card at the bottom', { top: 290, bottom: 310 }, 0.8, { top: 0, bottom: 310 }],
  ['lowers it below a high stack', { top: 460, bottom: 0 }, 0.5, { top: 460, bottom: 0 }],
  [
    'keeps it between two stacks that leave little',
    { top: 240, bottom: 430 },
    0.5,
    { top: 240, bottom: 430 },
  ],
])('%s', (_, stacks, dotAt, insets) => {
  expect(dotInsets(stacks, 852, dotAt)).toEqual(insets);
});
