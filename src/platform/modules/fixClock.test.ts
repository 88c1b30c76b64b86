import { expect, test } from 'vitest';
import { FixClock } from './fixClock';

const SECOND = 1000;
const NOON = Date.UTC(2026, 0, 15, 12);

interface Fix {
  madeS: number;
  lateS: number;
  /** By how much the phone's clock is ahead of the satellites'. */
  ahead: number;
}

/** Fixes made one second after another from then on, each as late as usual. */
const fixes = (madeS: number, count: number, ahead = 0) =>
  Array.from({ length: count }, (_, i): Fix => ({ madeS: madeS + i, lateS: 0.3, ahead }));
/** Fixes that the phone held back, and hands on all at once. */
const burst = (madeS: number, count: number, { ahead = 0, hz = 1 } = {}) =>
  Array.from({ length: count }, (_, i): Fix => ({ madeS: madeS + i / hz, lateS: (count - i) / hz, ahead }));

test.each([
  { phone: 'has the right time', drive: fixes(0, 4), ages: [0.3, 0.3, 0.3, 0.3] },
  { phone: 'is 12 s ahead', drive: fixes(0, 4, 12), ages: [12.3, 12.3, 0.2, 0.2] },
  { phone: 'is 12 s behind', drive: fixes(0, 4, -12), ages: [0, 0, 0.2, 0.2] },
  {
    phone: 'first hands on old ones',
    drive: [...burst(0, 10, { hz: 5 }), ...fixes(2, 2)],
    ages: [2, 1.8, 1.6, 1.4, 1.2, 1, 0.8, 0.6, 0.4, 0.2, 0.3, 0.3],
  },
  {
    phone: 'is ahead, and later holds some back',
    drive: [...fixes(0, 3, 5), ...burst(3, 3, { ahead: 5 }), ...fixes(6, 1, 5)],
    ages: [5.3, 5.3, 0.2, 2.9, 1.9, 0.9, 0.2],
  },
  {
    phone: 'is set under way',
    drive: [...fixes(0, 3, 12), ...fixes(3, 4), ...fixes(7, 3, 3)],
    ages: [12.3, 12.3, 0.2, 0, 0, 0.3, 0.3, 3.3, 3.3, 0.2],
  },
])('tells how old fixes are when the phone $phone', ({ drive, ages }) => {
  const clock = new FixClock();
  const told = drive.map(({ madeS, lateS, ahead }) => {
    const madeMs = NOON + madeS * SECOND;
    return clock.ageMs(madeMs, madeMs + (lateS + ahead) * SECOND) / SECOND;
  });
  expect(told).toEqual(ages.map(age => expect.closeTo(age, 3)));
});
