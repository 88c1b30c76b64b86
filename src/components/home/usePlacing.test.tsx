// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import type { LatLon } from '../../nav/geo/frame';
import { fakeSource } from '../../services/testing/fakeSource';
import { requestPlacing } from './placingRequest';
import { type PlacingInput, usePlacing } from './usePlacing';

/**
 * CAR lies 0.01° of latitude, about 1.1 km, north of DOT, far beyond the 50 m within which a mark
 * is kept. EAST_OF_CAR has the latitude of CAR, so the way there is almost due east.
 */
const DOT = { lat: 46.48, lon: 30.72 };
const CAR = { lat: 46.49, lon: 30.72 };
const EAST_OF_CAR = { lat: 46.49, lon: 30.73 };

afterEach(cleanup);

/** A home screen whose position service takes the places it is given, or doesn't run. */
function openScreen({ runs = true } = {}) {
  // Takes the calls to the service, the camera and `onStart` in one list, so that a single
  // comparison also checks their order.
  const told: unknown[] = [];
  const dot = fakeSource<LatLon | null>(DOT);
  const navigator = {
    ...dot,
    manual: null as object | null,
    setUserPosition(at: LatLon, headingRad: number) {
      told.push(['set', at, headingRad]);
      // `usePlacing` only compares `manual` with null, so an empty object is enough for a place
      // that the service holds.
      if (runs) navigator.manual = {};
      return runs;
    },
    answerManual: (yes: boolean) => told.push(['answer', yes]),
    discardManualPosition: () => told.push(['discard']),
  };
  const input: PlacingInput = {
    navigator: navigator as unknown as PlacingInput['navigator'],
    setCameraMode: mode => told.push(mode),
    onStart: () => told.push('start'),
  };
  const { result } = renderHook(() => usePlacing(input));
  // Each step reads `result.current` when it is called: the functions close over the draft of
  // their render, and one kept from earlier would work on an old draft.
  const { start, ...steps } = {
    start: (at?: LatLon) => act(() => result.current.start(at)),
    center: (at: LatLon) => act(() => result.current.setCenter(at)),
    here: () => act(() => result.current.placeHere()),
    aim: (at: LatLon) => act(() => result.current.aim(at)),
    finish: () => act(() => result.current.finish()),
  };
  // Aims twice, first south and then east, so the heading that is set shows that the last tap
  // replaces the one before.
  const place = () => {
    start();
    steps.center(CAR);
    steps.here();
    steps.aim(DOT);
    steps.aim(EAST_OF_CAR);
    steps.finish();
  };
  const moveDot = (to: LatLon) => act(() => dot.set(to));
  return { placing: () => result.current, navigator, told, start, ...steps, place, moveDot };
}

it('puts the car under the pin, facing the last tap, and keeps its mark until the dot has come and gone', () => {
  const { place, placing, told, moveDot } = openScreen();
  place();
  // On a sphere the way to a point of the same latitude sets out slightly north of east, here by
  // about 0.00006 rad, so only three decimals are compared.
  const headingRad = expect.closeTo(Math.PI / 2, 3);
  expect(told).toEqual(['start', 'free', ['set', CAR, headingRad], 'follow']);
  expect(placing()).toMatchObject({ step: null, mark: { at: CAR, headingRad, draft: false } });

  // The service has yet to bring the dot there.
  moveDot({ ...DOT });
  // The dot is still 1.1 km off, but it hasn't been near yet and `manual` is set, so being far
  // doesn't count.
  expect(placing().mark).not.toBeNull();
  moveDot(CAR);
  // 0.0004° of latitude is about 44 m and 0.0005° about 56 m, one on each side of the 50 m limit.
  moveDot({ ...CAR, lat: CAR.lat + 0.0004 });
  expect(placing().mark).not.toBeNull();
  moveDot({ ...CAR, lat: CAR.lat + 0.0005 });
  expect(placing().mark).toBeNull();
});

it('shows no mark for a place that the service did not take, or has dropped', () => {
  const refusing = openScreen({ runs: false });
  refusing.place();
  expect(refusing.placing()).toMatchObject({ step: null, mark: null });
  // A refused place still ends the placing: `finish` calls `stop` either way, which gives the
  // camera back.
  expect(refusing.told.at(-1)).toBe('follow');

  const dropping = openScreen();
  dropping.place();
  // With `manual` null the dot counts as arrived, so the next news from far off removes the mark
  // though the dot never came near.
  dropping.navigator.manual = null;
  dropping.moveDot({ ...DOT });
  expect(dropping.placing().mark).toBeNull();
});

it('begins anew where another screen asks for it', () => {
  const { placing, moveDot, start, here } = openScreen();
  start();
  // The map has reported no center, so the car goes where `start` began: at the dot.
  here();
  expect(placing()).toMatchObject({ step: 'heading', hasHeading: false, mark: { at: DOT, draft: true } });
  act(() => requestPlacing({ ...CAR, name: 'Home' } as LatLon));
  expect(placing()).toMatchObject({ step: 'position', mark: null });
  // `start` copies only the latitude and longitude, so the name in the request doesn't get into
  // `from`.
  expect(placing().from).toEqual(CAR);
  moveDot(EAST_OF_CAR);
  // A request without a place begins at the dot, wherever it is by now.
  act(() => requestPlacing());
  expect(placing().from).toEqual(EAST_OF_CAR);
});
