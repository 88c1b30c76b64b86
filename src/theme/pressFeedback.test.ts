/*
 * Checks when the pressed look starts and ends, on a hand-driven clock instead of real timers. The
 * helper records each animation with its start relative to the first touch, and holds back the
 * deferred release until the press has been reported.
 */
import { expect, test } from 'vitest';
import { PRESS_IN_MS, PRESS_OUT_MS, pressFeedback } from './pressFeedback';

/** A pressable on a clock of its own. Like a browser, it reports the press only after the release. */
function pressable() {
  let now = 1000;
  let deferred: (() => void) | null = null;
  const moves: { target: 0 | 1; durationMs: number; startsAt: number }[] = [];
  const feedback = pressFeedback(
    () => now,
    (target, durationMs, delayMs) => moves.push({ target, durationMs, startsAt: now - 1000 + delayMs }),
    run => {
      deferred = run;
    },
  );
  return {
    moves,
    touch(heldMs: number, { press }: { press: boolean }) {
      feedback.pressIn();
      now += heldMs;
      feedback.pressOut();
      if (press) feedback.press();
      // The clock stands still between release and this run, so a tap held 30 ms gets a delay of
      // 150 - 30 = 120 and starts at 150.
      deferred?.();
    },
  };
}

test.each([
  { what: 'a quick tap keeps its look for 150 ms', heldMs: 30, press: true, releasedAt: 150 },
  { what: 'a long one lets go at once', heldMs: 400, press: true, releasedAt: 400 },
  { what: 'so does a finger that slid away', heldMs: 30, press: false, releasedAt: 30 },
])('$what', ({ heldMs, press, releasedAt }) => {
  const { touch, moves } = pressable();
  touch(heldMs, { press });
  expect(moves).toEqual([
    { target: 1, durationMs: PRESS_IN_MS, startsAt: 0 },
    { target: 0, durationMs: PRESS_OUT_MS, startsAt: releasedAt },
  ]);
});

test('a press does not count for the next touch', () => {
  const { touch, moves } = pressable();
  touch(200, { press: true });
  touch(10, { press: false });
  // The second touch starts at 200 and ends at 210. A press flag left over from the first would
  // add 140 ms of hold.
  expect(moves.at(-1)?.startsAt).toBe(210);
});

test('a release does not undo the look of a touch that follows at once', () => {
  const targets: number[] = [];
  const deferred: (() => void)[] = [];
  const feedback = pressFeedback(
    () => 0,
    target => targets.push(target),
    run => deferred.push(run),
  );
  feedback.pressIn();
  feedback.pressOut();
  feedback.pressIn();
  for (const run of deferred) run();
  // The deferred release finds the second touch still down, so no 0 follows.
  expect(targets).toEqual([1, 1]);
});
