import type { Unsubscribe } from './emitter';
import type { Problem } from './problem';

export const fake = {
  /** The problems shown so far. */
  calls: [] as Problem[],
  reset() {
    fake.calls.length = 0;
  },
};

export function showProblem(problem: Problem): Unsubscribe {
  fake.calls.push(problem);
  return () => {};
}
