import { expect, it } from 'vitest';
import { createLine, type SyncRequest, syncAnswers, syncCaller } from './channel';

it('never takes a late answer for that of the next call', () => {
  const line = createLine();
  const answers = syncAnswers(line);
  let isStuck = false;
  const waiting: SyncRequest[] = [];
  const call = syncCaller(
    line,
    request => {
      if (isStuck) waiting.push(request);
      else answers.answer(request.call, request.args![0]);
    },
    1,
  );
  const echo = (path: string) => call('sizeOf', path) as unknown;
  expect(echo('/first')).toBe('/first');
  isStuck = true;
  expect(() => echo('/slow')).toThrow('does not answer');
  expect(() => echo('/next')).toThrow('does not answer');
  expect(waiting.map(({ args }) => args)).toEqual([['/slow']]);
  answers.answer(waiting[0].call, '/slow');
  isStuck = false;
  expect(echo('/last')).toBe('/last');
});
