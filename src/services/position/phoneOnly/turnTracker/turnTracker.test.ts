/*
 * Drives a simulated car between lettered junctions of small drawn maps and checks where the
 * tracker believes it is. `follow` puts map, car and tracker in one local frame, so that `drive`
 * can return the estimate's error in metres. State carries over from one `drive` or `fix` to the
 * next, so their order matters.
 */
import { expect, it } from 'vitest';
import { type DrawnGraph, drawnGraph } from '../../../../../maps/graph/drawn';
import { LocalFrame } from '../../../../nav/geo/frame';
import { memorySource } from '../../../../nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../../../../nav/mapmatch/graph/roadGraph';
import { ExactCar } from '../testing/exactCar';
import { TurnTracker } from './turnTracker';

/** Drives from junction to junction. The tracker begins at the first of them, or at another with a larger sigma. */
function follow(drawn: DrawnGraph, way: string, { from = way[0], sigmaM = 5 } = {}) {
  const frame = new LocalFrame(drawn.at.A);
  const graph = new TiledRoadGraph(memorySource(drawn.bytes), frame);
  const tracker = new TurnTracker(graph, { scaleInit: 1 });
  const points = [...way].map(letter => frame.toEnu(drawn.at[letter]));
  const [[e0, n0], [e1, n1]] = points;
  tracker.start(...frame.toEnu(drawn.at[from]), Math.atan2(e1 - e0, n1 - n0), sigmaM, 0.1);
  const car = new ExactCar(points);
  return {
    tracker,
    car,
    drive(lengthM?: number) {
      car.drive(step => tracker.step(step), lengthM);
      const { e, n } = tracker.estimate()!;
      return Math.hypot(e - car.at[0], n - car.at[1]);
    },
    // The clock jumps by `fixSpacingS`, 5 s, because the tracker ignores a fix that follows the
    // last accepted one sooner.
    fix(letter: string, accM: number) {
      car.tUs += 5_000_000;
      tracker.fix(car.tUs, ...frame.toEnu(drawn.at[letter]), accM);
    },
  };
}

const TOWN = drawnGraph(
  `
  A----B-------C---D
  |    |       |   |
  E----F-------G---H
  |    |       |   |
  |    |       |   |
  I----J-------K---L
  `,
  { metres: 40 },
);

it('tells the street by the turns, from a start one street off', () => {
  const { drive, tracker } = follow(TOWN, 'BCGFJKL', { from: 'A', sigmaM: 200 });
  // Without a turn to tell the streets apart, seeds near A still weigh most.
  expect(drive(50)).toBeGreaterThan(100);
  expect(drive()).toBeLessThan(20);
  expect(tracker.estimate()!.share).toBeGreaterThan(0.5);
});

it('leaves the roads where the car does, and comes back to them', () => {
  // From B the car drives over a field to C.
  const drawn = drawnGraph('A------B\n\n\n        C--------------------D', { metres: 30 });
  const { drive, tracker } = follow(drawn, 'ABCD');
  const isOffRoad = () => tracker.hypotheses().reduce((a, b) => (b.logW > a.logW ? b : a)).free;
  drive(270);
  // After a turn, road hypotheses stay only if their road's heading is within 40° of the gyro's;
  // those off the roads stay regardless.
  expect(isOffRoad()).toBe(true);
  expect(drive(400)).toBeLessThan(30);
  expect(isOffRoad()).toBe(false);
});

it('opens a second front only after three far fixes in a row', () => {
  const relocates = (...fixes: [letter: string, accM: number][]) => {
    const { drive, fix, tracker } = follow(TOWN, 'ABC');
    for (const [letter, accM] of fixes) {
      drive(10);
      fix(letter, accM);
    }
    // Only a second front credits `reloc`, and copies inherit the ledger, so the mark outlasts
    // later steps.
    return tracker.hypotheses().some(({ ledger }) => ledger.reloc !== undefined);
  };
  expect(relocates(['L', 50], ['L', 50], ['L', 50])).toBe(true);
  // The fix at A is within 3 × 75 = 225 m of the best hypothesis, which resets the count; the last
  // L counts as one.
  expect(relocates(['L', 50], ['L', 50], ['A', 50], ['L', 50])).toBe(false);
  // At 150 m these exceed `relocMaxAccM`, so they weigh the hypotheses but are not counted.
  expect(relocates(['L', 150], ['L', 150], ['L', 150])).toBe(false);
});
