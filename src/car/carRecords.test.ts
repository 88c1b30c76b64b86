import { describe, expect, it } from 'vitest';
import type { Words } from '../i18n/provider';
import { en } from '../i18n/strings';
import type { Maneuver } from '../services/routing/maneuver';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import { maneuversAt, place, planThrough } from '../services/routing/testing/plainPlan';
import { plainGuidance, plainRoute } from '../services/routing/testing/plainRoute';
import { RouteRig } from '../services/routing/testing/routeRig';
import { valley } from '../services/routing/testing/valley';
import { carNotice, carSpeed } from './carRecords';
import { carManeuverId, carRoute } from './carRoute';

const words: Words = { t: key => en[key], language: 'en' };
const { at } = valley;

it('a maneuver is told apart by its kind, exit and place', () => {
  const roundabout: Maneuver = { kind: 'roundabout', lat: 50.45, lon: 30.52, atM: 10, turnRad: 0, exit: 2 };
  expect(carManeuverId(roundabout)).toBe('roundabout:2@50.45000,30.52000');
  expect(carManeuverId({ ...roundabout, kind: 'left', exit: undefined })).toBe('left:@50.45000,30.52000');
  expect(carManeuverId({ ...roundabout, kind: 'u-turn', atM: 0 })).toBe('u-turn@start');
});

describe('a route on the car’s screen', () => {
  const plan = planThrough(
    [
      [0, 0],
      [0, 2000],
    ],
    { durationS: 200 },
  );
  const planned = plainRoute({
    destination: place(0, 2000),
    plan,
    maneuvers: maneuversAt(plan, [500, 560]),
  });

  it('shows the first turn before the drive, and two on the way where they follow closely', () => {
    const before = carRoute(planned, words)!;
    expect(before).toMatchObject({ remainingShown: 2, remainingUnit: 'km1', remainingS: 200, title: '' });
    expect(before.steps).toMatchObject([{ kind: 'right', distanceM: 500, timeS: expect.closeTo(50, 3) }]);
    expect(before.detail).toBe('3 min · 2.0\u00a0km');

    const guidance = {
      state: 'on',
      alongM: 300,
      remainingM: 1700,
      remainingS: 170,
      nextIndex: 1,
      toNextM: 200,
      thenIndex: 2,
    };
    const onTheWay = { ...planned, guidance } as RouteSnapshot;
    expect(carRoute(onTheWay, words)!.steps).toMatchObject([
      { distanceM: 200, distanceText: '200 m' },
      { distanceM: 260, shownDistance: 260, shownUnit: 'm' },
    ]);
    const alternatives = [{ plan, deltaS: 130, labelAt: place(0) }];
    const searching = { ...onTheWay, alternatives, replanning: true };
    expect(carRoute(searching, words)).toMatchObject({
      message: 'Planning route…',
      alternatives: [],
      steps: [{}, {}],
    });
    expect(
      carRoute({ ...onTheWay, guidance: { ...guidance, state: 'unsure' } } as RouteSnapshot, words),
    ).toMatchObject({
      status: 'planning',
      steps: [],
      remainingM: 0,
      message: 'Position uncertain: keeping the route. Follow the road signs.',
    });
  });

  it('counts the exits of a roundabout for as long as the car is on it', () => {
    const maneuvers = maneuversAt(plan, [500, 900]);
    maneuvers[1] = { ...maneuvers[1], kind: 'roundabout', exit: 3, throughM: 240 };
    const stepsAt = (alongM: number) => {
      const guidance = plainGuidance({
        progressAt: place(0),
        alongM,
        nextIndex: 2,
        toNextM: 900 - alongM,
      });
      return carRoute({ ...planned, maneuvers, guidance }, words)!.steps;
    };
    expect(stepsAt(540)).toMatchObject([{ kind: 'roundabout', exit: 3, distanceM: 200 }]);
    expect(stepsAt(750)).toMatchObject([{ kind: 'right', distanceM: 150 }]);
  });

  it('shows a route whose only maneuver is its end', () => {
    const [, , , arrive] = planned.maneuvers!;
    expect(carRoute({ ...planned, maneuvers: [arrive] }, words)!.steps).toMatchObject([{ kind: 'arrive' }]);
    expect(carRoute({ ...planned, maneuvers: [] }, words)).toMatchObject({ status: 'planning', steps: [] });
  });

  it('says why there is none', () => {
    const failed: RouteSnapshot = { ...planned, status: 'failed', failure: 'no-road-graph' };
    expect(carRoute(failed, words)!.message).toBe(en.routeNoRoadGraph);
    expect(carRoute(failed, words, { phoneFree: true })!.message).toBe("This region's map isn't downloaded.");
    expect(carRoute({ ...failed, failure: undefined }, words)!.message).toBe('Planning stopped.');
  });

  it('leads from stop to stop where the phone is out of reach', () => {
    const rig = new RouteRig(valley.bytes);
    rig.show(at.A, { speedMps: 0 });
    rig.routes.start(
      { ...at.Z, name: 'Z' },
      {
        stops: [
          { ...at.B, name: 'B', key: 'b' },
          { ...at.C, name: 'C', key: 'c' },
        ],
      },
    );
    rig.wait();
    const both = () => [false, true].map(phoneFree => carRoute(rig.snapshot, words, { phoneFree })!);
    const [auto, free] = both();
    expect(auto.stops.map(({ name }) => name)).toEqual(['B', 'C']);
    expect(auto.remainingM).toBeGreaterThan(auto.stops[1].remainingM);
    expect(free).toMatchObject({
      remainingM: auto.stops[0].remainingM,
      remainingS: auto.stops[0].remainingS,
    });

    rig.driveRoute({ isOver: () => rig.snapshot!.atStop !== undefined });
    const [autoAtStop, freeAtStop] = both();
    expect(autoAtStop).toMatchObject({
      status: 'active',
      message: "You've reached your stop: B",
      atStop: true,
    });
    expect(autoAtStop.steps).not.toEqual([]);
    const [{ name, ...toNext }] = autoAtStop.stops;
    expect(name).toBe('C');
    expect(freeAtStop).toMatchObject({
      status: 'arrived',
      message: "You've reached your stop",
      steps: [],
      ...toNext,
    });
  });
});

it('the speed leaves its limit to the camera that has one', () => {
  const speed = { speedKph: 60, limitKph: 90, over: false };
  const camera = { id: 3, distanceM: 184, progress: 0.5 };
  expect(carSpeed({ speed: { over: false }, camera: null }, words)).toEqual({
    speedKph: null,
    limitKph: null,
    over: false,
    unit: 'km/h',
    camera: null,
  });
  expect(carSpeed({ speed, camera: { ...camera, slowDown: true, limitKph: 50 } }, words)).toMatchObject({
    limitKph: null,
    over: true,
    camera: { title: 'Slow down', line: 'Speed camera in 180\u00a0m', limitKph: 50, slowDown: true },
  });
  expect(carSpeed({ speed, camera: { ...camera, slowDown: false } }, words)).toMatchObject({
    limitKph: 90,
    camera: { title: 'Speed camera in 180\u00a0m', line: null, limitKph: null },
  });
});

it('one notice shows at a time, the most basic first', () => {
  const fine = { hasMap: true, located: true, isHeld: false, isPositionSet: false, phoneFree: true };
  const kindOf = (reasons: Partial<typeof fine>) => carNotice({ ...fine, ...reasons }, words.t)?.kind ?? null;
  expect(kindOf({ hasMap: false, located: false, isHeld: true })).toBe('no-map');
  expect(kindOf({ located: false, isHeld: true })).toBe('location');
  expect(kindOf({ isHeld: true })).toBe('held-route');
  expect(kindOf({})).toBeNull();
  expect(carNotice({ ...fine, isHeld: true }, words.t)!.text).toBe("The car's position isn't set yet.");
});
