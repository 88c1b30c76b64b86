import { expect, it, vi } from 'vitest';
import { remember } from './answerCache';

it('makes an answer once, but never keeps all answers of a long drive', () => {
  const make = vi.fn((key: number) => `${key}`);
  const answer = remember(make);
  expect([answer(0), answer(0)]).toEqual(['0', '0']);
  expect(make).toHaveBeenCalledTimes(1);
  for (let key = 0; key < 50_000; key++) answer(key);
  make.mockClear();
  expect(answer(0)).toBe('0');
  expect(make).toHaveBeenCalledTimes(1);
});
