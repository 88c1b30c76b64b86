/*
 * Checks the naming of routes on small maps drawn in metres around one point, which a local frame
 * turns into coordinates. The expected names follow from lengths that can be counted by hand.
 * Random routes are then compared with a slow, plain search for the same places, which checks the
 * grid used by the real code.
 */
import { expect, it } from 'vitest';
import { type LatLon, LocalFrame } from '../nav/geo/frame';
import { Rng } from '../nav/mapmatch/particles/rng';
import { alongEvery, VIA_APART_M, VIA_STEP_M, viaNames } from './viaNames';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });
const line = (...points: [eastM: number, northM: number][]) =>
  points.map(([e, n]) => frame.toCoordinate(e, n));

it('steps evenly along a line, around its bends and over doubled points', () => {
  // The line is 210 m long, so the last 10 m get no point. The doubled corner is a segment of no
  // length and must add neither a point nor a division by zero.
  const points = alongEvery(line([0, 0], [0, 100], [0, 100], [110, 100]), 50);
  const metres = points.map(point => frame.toEnu(point).map(Math.round));
  expect(metres).toEqual([
    [0, 0],
    [0, 50],
    [0, 100],
    [50, 100],
    [100, 100],
  ]);
  expect(alongEvery([], 50)).toEqual([]);
});

it('names each route after the street that it follows longest on its own', () => {
  // Both begin on Main; one goes on by the river and the hill, the other over the bridge.
  const [river, bridge] = [
    line([0, 0], [1000, 0], [1000, 600], [1900, 600]),
    line([0, 0], [1000, 0], [1000, -300], [1900, -300]),
  ];
  const nameAt = (point: LatLon) => {
    const [east, north] = frame.toEnu(point);
    if (Math.abs(north) < 20) return 'Main';
    // The leg down to the bridge has an empty name, which is not counted.
    if (north < 0) return east < 1020 ? '' : 'Bridge';
    return east < 1020 ? 'Hill' : 'River';
  };
  // Away from the shared Main the river route has 900 m of River against 600 m of Hill. Alone, in
  // the next check, its 1000 m of Main win.
  expect(viaNames([river, bridge], nameAt)).toEqual(['River', 'Bridge']);
  expect(viaNames([river], nameAt)).toEqual(['Main']);
  expect(viaNames([river, river], nameAt)).toEqual([null, null]);
  expect(viaNames([river, []], nameAt)).toEqual(['Main', null]);
});

it('asks twelve places at most, spread over the route, and takes the first of equals', () => {
  // This gives 30 samples, 0 to 29. The first pick is floor(0.5 × 30 / 12) = 1, the next floor(1.5
  // × 30 / 12) = 3. Six answers are odd and six even, so the first one decides.
  const long = line([0, 0], [29.5 * VIA_STEP_M, 0]);
  const asked: number[] = [];
  const nameAt = (point: LatLon) => {
    asked.push(Math.round(frame.east(point.lon) / VIA_STEP_M));
    return asked.length % 2 ? 'odd' : 'even';
  };
  expect(viaNames([long], nameAt)).toEqual(['odd']);
  expect(asked).toEqual([1, 3, 6, 8, 11, 13, 16, 18, 21, 23, 26, 28]);
});

it.each([1, 2, 3, 4, 5])('asks exactly where no other route is near (seed %i)', seed => {
  const random = new Rng(seed);
  // Short enough for every place to be asked, and long segments among short ones.
  const lines = Array.from({ length: 4 }, () => {
    let [e, n] = [random.uniform() * 300, random.uniform() * 300];
    return line(
      ...Array.from({ length: 8 }, (): [number, number] => {
        const reachM = random.uniform() < 0.2 ? 250 : 60;
        e += (random.uniform() - 0.3) * reachM;
        n += (random.uniform() - 0.4) * reachM;
        return [e, n];
      }),
    );
  });
  const plainly = lines.flatMap((own, i) => {
    const others = lines.toSpliced(i, 1);
    const isApart = (point: LatLon) => others.every(other => distanceM(point, other) > VIA_APART_M);
    return alongEvery(own, VIA_STEP_M).filter(isApart);
  });
  // Two empty lists would be equal too, so some places must be left to ask.
  expect(plainly.length).toBeGreaterThan(3);
  const asked: LatLon[] = [];
  viaNames(lines, point => {
    asked.push(point);
    return null;
  });
  expect(asked).toEqual(plainly);
});

/** The distance found by looking at a point every few centimetres. */
function distanceM(point: LatLon, other: readonly LatLon[]): number {
  // A frame around the point itself keeps east–west metres true at its latitude.
  const around = new LocalFrame(point);
  const away = alongEvery(other, 0.05).map(place => Math.hypot(...around.toEnu(place)));
  return Math.min(...away);
}
