import { expect, test, vi } from 'vitest';
import { Emitter } from './emitter';

test('a listener that throws stops nobody', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const emitter = new Emitter<[number]>();
  const heard: number[] = [];
  const listener = (value: number) => heard.push(value);
  const remove = emitter.on(listener);
  emitter.on(() => {
    throw new Error('broken');
  });
  emitter.on(listener);
  emitter.emit(1);
  remove();
  remove();
  emitter.emit(2);
  expect(heard).toEqual([1, 1, 2]);
  expect(error.mock.calls[0][0]).toBe('listener failed');
  error.mockRestore();
});

test('who subscribes anew during an event hears the next one, who left in it hears no more', () => {
  const emitter = new Emitter<[string]>();
  const heard: string[] = [];
  const renew = (event: string) => {
    heard.push(event);
    leave();
    leave = emitter.on(renew);
    leaveOther();
  };
  let leave = emitter.on(renew);
  const leaveOther = emitter.on(event => heard.push(`other ${event}`));
  emitter.emit('first');
  emitter.emit('second');
  expect(heard).toEqual(['first', 'second']);
});
