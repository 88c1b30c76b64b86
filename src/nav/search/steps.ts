/** Work that takes a few milliseconds at a step. Between two steps others have their turn, or it is given up. */
export type Steps<Result = void> = Generator<void, Result>;

/** For those who need the result now. */
export function atOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}
