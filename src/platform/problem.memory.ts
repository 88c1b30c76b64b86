import type { Problem } from './problem';

export const fake = {
  /** The problems shown so far. */
  calls: [] as Problem[],
  reset() {
    fake.calls.length = 0;
  },
};

export function showProblem(problem: Problem): void {
  fake.calls.push(problem);
}
