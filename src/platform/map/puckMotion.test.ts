import { describe, expect, it } from 'vitest';
import { feedPuck, isGliding, type PuckMotion, type PuckNews, puckPose } from './puckMotion';
import { FEED_FLAG_DOUBT, FEED_FLAG_SNAP } from './types';

const feed = (change: Partial<PuckNews>): PuckNews => ({
  lat: 0,
  lon: 0,
  accuracyM: 5,
  courseDeg: Number.NaN,
  speedMps: 20,
  leadMs: 100,
  flags: 0,
  halfDeg: Number.NaN,
  ...change,
});

/** Feeds in order, each at its time; the last motion. */
function play(...feeds: (readonly [atMs: number, change: Partial<PuckNews>])[]): PuckMotion {
  return feeds.reduce<PuckMotion | null>(
    (motion, [atMs, change]) => feedPuck(motion, feed(change), atMs),
    null,
  )!;
}

describe('the puck between fed positions', () => {
  it('drives at a steady pace when each position is fed ahead of the car', () => {
    let motion: PuckMotion | null = null;
    const places: number[] = [];
    for (let ms = 0; ms < 2000; ms += 20) {
      // Positions come a little early and a little late by turns.
      const jitterMs = ms % 200 === 0 ? 0 : 20;
      if (ms % 100 === jitterMs) motion = feedPuck(motion, feed({ lat: ms + 100 }), ms);
      if (motion && ms >= 500) places.push(puckPose(motion, ms).lat);
    }
    const steps = places.slice(1).map((place, index) => place - places[index]);
    expect(Math.min(...steps)).toBeGreaterThan(10);
    expect(Math.max(...steps)).toBeLessThan(30);
  });

  it('jumps to the first position and to one that says so', () => {
    expect(puckPose(play([0, { lat: 5 }]), 0).lat).toBe(5);
    expect(puckPose(play([0, { lat: 5 }], [10, { lat: 9, flags: FEED_FLAG_SNAP }]), 10).lat).toBe(9);
  });

  it('turns the short way round', () => {
    const halfWay = puckPose(play([0, { courseDeg: 350 }], [1000, { courseDeg: 20 }]), 1060).courseDeg;
    expect(halfWay).toBeCloseTo(5);
  });

  it('turns with the compass without slowing on its way', () => {
    const compass = play([0, {}], [1000, { lat: 8 }], [1050, { lat: 8, courseDeg: 90 }]);
    expect(puckPose(compass, 1100)).toMatchObject({ lat: 8, courseDeg: 90 });
  });

  it('stays as it is for all that nobody would see of a standing car', () => {
    const standing = { lat: 46, lon: 30, courseDeg: 359.99, speedMps: 0, leadMs: 0 };
    const motion = play([0, standing]);
    const fedAgain = (change: Partial<PuckNews>) => feedPuck(motion, feed({ ...standing, ...change }), 1000);
    expect(fedAgain({ lat: 46 + 6e-6, lon: 30 - 6e-6, courseDeg: 0.02, accuracyM: 5.9 })).toBe(motion);
    const news = [
      { lat: 46.00001 },
      { lon: 30.000014 },
      { lat: 46 + 1e-7, speedMps: 0.5 },
      { courseDeg: 1 },
      { flags: FEED_FLAG_DOUBT },
      { accuracyM: 7 },
    ];
    for (const change of news) expect(fedAgain(change)).not.toBe(motion);
    // Small steps add up.
    const drifted = play(...[0, 1, 2, 3].map(i => [1000 * i, { ...standing, lat: 6e-6 * i }] as const));
    expect(puckPose(drifted, 9000).lat).toBeGreaterThan(1e-5);
  });

  it('comes to rest', () => {
    const motion = play([0, {}], [1000, { lat: 1, leadMs: 0 }]);
    expect([isGliding(motion, 1100), isGliding(motion, 1400)]).toEqual([true, false]);
  });
});
