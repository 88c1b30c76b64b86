import { expect, it } from 'vitest';
import { DEFAULT_INTEGRITY_CONFIG } from './config';
import { EchoTest } from './echo';

it('holds nothing against the stream after late fixes, though the car has fallen silent meanwhile', () => {
  const test = new EchoTest(DEFAULT_INTEGRITY_CONFIG);
  for (let fix = 0; fix < 30; fix++) test.note({ inWake: true, moves: 'then' }, 1);
  expect(test.isEcho).toBe(true);
  test.note(null, 1);
  expect(test.isEcho).toBe(true);
  test.note(null, 2);
  expect([test.isEcho, test.mayBeEcho]).toEqual([false, false]);
});
