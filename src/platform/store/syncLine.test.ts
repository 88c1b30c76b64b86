import { expect, it } from 'vitest';
import { answerCall, createMemory, type SyncRequest, syncCaller } from './syncLine';

it('never takes a late answer for that of the next call', () => {
  const memory = createMemory();
  const waiting: SyncRequest<number>[] = [];
  const answer = ({ call, question }: SyncRequest<number>) => answerCall(memory, call, () => [question]);
  const ask = syncCaller<number>(memory, 1);
  const echo = (question: number, post = answer) => ask(post, question).numbers[0];
  const beStuck = (request: SyncRequest<number>) => void waiting.push(request);
  expect(echo(1)).toBe(1);
  expect(() => echo(2, beStuck)).toThrow('does not answer');
  expect(() => echo(3, beStuck)).toThrow('does not answer');
  expect(waiting.map(({ question }) => question)).toEqual([2]);
  answer(waiting[0]);
  expect(echo(4)).toBe(4);
});
