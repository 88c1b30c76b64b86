/*
 * Runs the navigator on one simulated drive and measures how far its estimate lies from the true
 * pose. The drive is made once and shared. Tests feed stretches of its motion samples to a
 * navigator and make up fixes from the same truth, so both keep one clock. Samples have to go in
 * by time, so a test that drives in parts begins a part where the last one ended.
 */
import { describe, expect, it } from 'vitest';
import { drawnGraph } from '../../../../maps/graph/drawn';
import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { destinationAtBearing, haversineM } from '../../../nav/geo/geodesy';
import { memorySource } from '../../../nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import type { NavFix } from '../../../nav/mapmatch/inputs';
import { routeThrough, simulateDrive, truePoseAt } from '../../../nav/mapmatch/sim/drive';
import { PhoneNavigator } from './phoneNavigator';

const TOWN = drawnGraph(
  `
  A-------B----C--------D
  |       |    |        |
  |       |    |        |
  E-------F----G--------H
  |       |    |        |
  |       |    |        |
  |       |    |        |
  I-------J----K--------L
  `,
  { metres: 30 },
);
const WAY = 'IEFBCGKLHD'; // 2.2 km, three minutes
const pointsOf = (letters: string): LatLon[] => [...letters].map(letter => TOWN.at[letter]);
/**
 * A new graph for each call, since start() sets its own frame on the graph: navigators sharing one
 * would change it under each other.
 */
const roadsOf = () => new TiledRoadGraph(memorySource(TOWN.bytes), new LocalFrame(TOWN.at.A));

const { inputs, truth } = simulateDrive(roadsOf(), routeThrough(roadsOf(), [...WAY].map(TOWN.node)), {
  seed: 1,
});

/**
 * The route is set before the engine runs, so setRoute only keeps it and start joins it, within 30
 * m plus the pose's sigma of 10 m.
 */
function started(route?: string): PhoneNavigator {
  const nav = new PhoneNavigator(roadsOf());
  if (route) nav.setRoute(pointsOf(route));
  nav.start({ ...truePoseAt(truth, truth.startUs), posSigmaM: 10, headingSigmaRad: 0.2 });
  return nav;
}

/** Feeds the phone's samples alone. Gives the error of each second. */
function drive(nav: PhoneNavigator, fromS = 0, toS = Number.POSITIVE_INFINITY): number[] {
  const errors: number[] = [];
  for (const input of inputs) {
    const atS = (input.tUs - truth.startUs) / 1e6;
    // The end is left out, so that drive(nav, 0, 70) followed by drive(nav, 70) feeds the sample
    // at 70 s once.
    if (!('imu' in input) || atS < fromS || atS >= toS) continue;
    nav.onImu(input.imu);
    if (Math.round(atS * 100) % 100 !== 0) continue;
    const estimate = nav.estimate();
    if (estimate) errors.push(haversineM(estimate, truePoseAt(truth, input.tUs)));
  }
  return errors.sort((a, b) => a - b);
}

/**
 * Needs the errors in rising order, as drive returns them: of 181 errors, a share of 0.5 picks
 * index 90, the median.
 */
const shareOf = (errors: number[], share: number) => errors[Math.floor(share * (errors.length - 1))];

/** As the satellites see the car at a moment. */
function fixAt(atS: number, change: Partial<NavFix> = {}): NavFix {
  const tUs = truth.startUs + atS * 1e6;
  const { lat, lon, headingRad, speedMps } = truePoseAt(truth, tUs);
  return { tUs, lat, lon, hAccM: 6, speedMps, courseRad: headingRad, ...change };
}

describe('a drive without fixes and without car data', () => {
  it('follows the roads', () => {
    const nav = started();
    const errors = drive(nav);
    expect(shareOf(errors, 0.5)).toBeLessThan(40);
    expect(shareOf(errors, 0.9)).toBeLessThan(100);
    expect(nav.mount?.agreement).toBeGreaterThan(0.7);
    // With 0 digits this passes within 0.5 of 0.9, so it only catches a distance that is grossly
    // off.
    expect(nav.distanceSinceStartM / truth.path.lengthM).toBeCloseTo(0.9, 0);
  });

  it('follows the route, through a new plan too', () => {
    const nav = started(WAY);
    drive(nav, 0, 70);
    expect(nav.routeState).toBe('following');
    // Planned anew from a junction ahead of the car.
    nav.setRoute(pointsOf('CGKLHD'));
    // Holds without another sample: the new route begins near the old one, so setRoute splices
    // them and the follower carries on within the call.
    expect(nav.routeState).toBe('following');
    const errors = drive(nav, 70);
    expect(shareOf(errors, 0.5)).toBeLessThan(40);
    expect(shareOf(errors, 0.9)).toBeLessThan(100);
    nav.setRoute(null);
    expect([nav.routeState, nav.started]).toEqual(['none', true]);
  });

  it('takes up a route once the car drives along it, and not against it', () => {
    // The reversed route ends where the car starts, so it is near enough, but it runs against the
    // car's heading by more than 90°.
    expect(started([...WAY].reverse().join('')).routeState).toBe('off');
    const nav = started('BCGKLHD');
    expect(nav.routeState).toBe('off');
    drive(nav, 0, 110);
    expect(nav.routeState).toBe('following');
  });
});

describe('fixes', () => {
  it('start the engine only when trusted, exact and with a course', () => {
    const nav = new PhoneNavigator(roadsOf());
    drive(nav, 0, 20);
    nav.onFix(fixAt(20), false);
    nav.onFix(fixAt(20, { hAccM: 25 }), true);
    nav.onFix(fixAt(20, { courseRad: undefined }), true);
    nav.onFix(fixAt(20, { speedMps: undefined, hAccM: 30 }), true);
    expect([nav.started, nav.estimate()]).toEqual([false, null]);
    // Same moment as the refused fixes: only a fix that places the car starts the two-second wait.
    nav.onFix(fixAt(20), true);
    expect(haversineM(nav.estimate()!, fixAt(20))).toBeLessThan(10);
  });

  it('place the car every other second, and from far away in a new frame', () => {
    const nav = started();
    const away = (km: number, atS: number) =>
      fixAt(atS, { ...destinationAtBearing(TOWN.at.A, 0, 1000 * km), speedMps: 10 });
    const placed = (fix: NavFix) => {
      nav.onFix(fix, true);
      return haversineM(nav.estimate()!, fix) < 1;
    };
    // 11.5 s is 1.5 s after the first placing and is refused, which leaves the estimate a
    // kilometre off; 12 s is just late enough.
    expect([placed(away(1, 10)), placed(away(2, 11.5)), placed(away(2, 12))]).toEqual([true, false, true]);
    // Beyond the 20 km reach of the frame, so place() starts anew around the fix.
    expect(placed(away(25, 20))).toBe(true);
  });

  it('from Wi-Fi draw a lost car back', () => {
    const nav = new PhoneNavigator(roadsOf());
    // The true drive begins at I, across the town, so only the fixes can tell the engine of its
    // error.
    nav.start({ ...TOWN.at.L, headingRad: 0, posSigmaM: 10, headingSigmaRad: 0.2 });
    for (let atS = 0; atS < 120; atS += 6) {
      drive(nav, atS, atS + 6);
      nav.onFix(fixAt(atS + 6, { speedMps: undefined, hAccM: 40 }), false);
    }
    expect(shareOf(drive(nav, 120), 0.5)).toBeLessThan(60);
  });
});
