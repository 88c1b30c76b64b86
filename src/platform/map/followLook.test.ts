/*
 * Runs the follow camera frame by frame behind a car on a known line and checks the looks that
 * come out. Each look goes back in as the state of the next frame, as the follower does with the
 * map, so that easing and turning are tested as a sequence.
 */
import { expect, it } from 'vitest';
import { followLook, hasArrived, type Look, startFollow } from './followLook';

const CENTRE = { x: 0.5, y: 0.5 };
const LOW = { x: 0.5, y: 0.8 };

/** Drives a camera in frames after a car that moves east and turns, and returns every look. */
function ride(
  from: Look,
  durationMs: number,
  courseDeg: number,
): { looks: Look[]; carLon(ms: number): number } {
  const follow = startFollow({ mode: 'course', zoom: 17, pitch: 50, durationMs }, from, 0);
  const carLon = (ms: number) => 30.7 + ms * 2e-7;
  const looks: Look[] = [];
  let look = from;
  for (let ms = 0; ms <= 2000; ms += 20) {
    look = followLook(follow, { lat: 46.4, lon: carLon(ms), courseDeg }, { look, anchor: LOW, ms });
    // The turn settles by the time since the last frame; left at 0, this would make each frame
    // turn too far.
    follow.lastMs = ms;
    looks.push(look);
  }
  expect(hasArrived(follow, 2000)).toBe(true);
  return { looks, carLon };
}

it('reaches a moving car without a jolt and then stays exactly on it', () => {
  const start: Look = { lat: 46.5, lon: 30.6, zoom: 12, pitch: 0, bearing: 0, anchor: CENTRE };
  const { looks, carLon } = ride(start, 500, 200);

  expect(looks[0]).toMatchObject({ lat: expect.closeTo(46.5), lon: 30.6, zoom: 12, anchor: CENTRE });
  // Frame 25 is at 25 × 20 = 500 ms, just when the move ends.
  expect(looks[25]).toMatchObject({ lon: carLon(500), zoom: 17, pitch: 50, anchor: LOW });
  expect(looks[25].lat).toBeCloseTo(46.4, 9);
  expect(looks.at(-1)).toMatchObject({ lon: carLon(2000) });

  // In points on the screen, whatever the zoom of the moment.
  const steps = looks
    .slice(1)
    .map((look, index) => (look.lon - looks[index].lon) * (512 / 360) * 2 ** look.zoom);
  expect(Math.max(...steps)).toBeLessThan(4 * steps[12]);
});

it('turns the map the short way to the course', () => {
  // -170° is 190°, so the short way to 170° is 20° back; the long way would pass 350° and break
  // the limit below.
  const { looks } = ride({ lat: 46.4, lon: 30.7, zoom: 17, pitch: 50, bearing: -170, anchor: LOW }, 450, 170);
  const turned = looks.map(({ bearing }) => (bearing + 360) % 360);
  expect(turned[0]).toBeCloseTo(190);
  expect(Math.max(...turned)).toBeLessThanOrEqual(190);
  expect(turned.at(-1)).toBeCloseTo(170);
});
