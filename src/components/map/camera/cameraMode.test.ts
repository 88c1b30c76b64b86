/*
 * Replays actions through the camera reducer and route snapshots through `followRoute`, without
 * rendering anything. In the stories an action works on the state the one before it left, and
 * `follow` likewise carries `seen` from call to call, so the order of the steps is part of the
 * test. Object identity counts as much as values: it tells an unchanged state, a known destination
 * and a known list of alternatives.
 */
import { expect, it } from 'vitest';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { type CameraAction, type CameraState, cameraReducer, INITIAL_CAMERA } from './cameraMode';
import { followRoute, type SeenRoute } from './useCameraMode';

const gesture = (atS: number): CameraAction => ({ type: 'gesture', nowMs: 1000 * atS });
const drive = (atS: number): CameraAction => ({ type: 'driving', nowMs: 1000 * atS });
const button: CameraAction = { type: 'button', onTrip: true };
const standingButton: CameraAction = { type: 'button', onTrip: false };
const set = (mode: CameraState['mode']): CameraAction => ({ type: 'set', mode });
const tripEnded: CameraAction = { type: 'tripEnded' };
const overview: CameraAction = { type: 'overview' };
const overviewEnded: CameraAction = { type: 'overviewEnded' };

// Each story lists the mode after every action. With a touch at 5 s, driving at 14.9 s is 9.9 s
// later and still too early, while at 15 s the full 10 s have passed. A button press on a trip
// also changes what driving returns to; the end of the trip clears that, yet leaves a picked mode
// on show until the next drive.
it.each<[story: string, actions: CameraAction[], modes: string]>([
  ['turns with the car on the road, and back when the trip ends', [drive(2), tripEnded], 'heading follow'],
  [
    'comes back 10 s after the last touch',
    [drive(2), gesture(5), drive(14.9), drive(15)],
    'heading free free heading',
  ],
  ['comes back from what the app showed at once', [set('free'), drive(2)], 'free heading'],
  [
    'keeps what the driver picked, until the trip ends',
    [drive(2), button, gesture(3), drive(13), tripEnded, drive(20)],
    'heading follow free follow follow heading',
  ],
  ['forgets what was picked before the trip', [drive(2), standingButton, drive(3)], 'heading follow heading'],
  ['leaves a picked view at the end of the trip', [button, tripEnded], 'heading heading'],
  [
    'comes back to the car from a free map by the button',
    [gesture(1), button, button],
    'free heading follow',
  ],
  [
    'leaves the overview when the car drives, though the driver moved it',
    [overview, gesture(1), drive(2)],
    'free free heading',
  ],
  ['leaves the overview when its route goes', [overview, overviewEnded], 'free heading'],
  ['stays where the app put it after an overview', [overview, set('free'), overviewEnded], 'free free free'],
])('%s', (_, actions, modes) => {
  let state = INITIAL_CAMERA;
  const seen = actions.map(action => {
    state = cameraReducer(state, action);
    // Shortens "follow-heading" to "heading"; plain "follow" has no hyphen and stays.
    return state.mode.replace('follow-', '');
  });
  expect(seen.join(' ')).toBe(modes);
});

it('keeps the same record when nothing changes, so that nothing is drawn anew', () => {
  const driving = cameraReducer(INITIAL_CAMERA, drive(2));
  const free = cameraReducer(driving, gesture(3));
  // The last pair is a map touched one second ago: driving must leave it alone, and without a new
  // record.
  const idle: [CameraState, CameraAction][] = [
    [INITIAL_CAMERA, set('follow')],
    [INITIAL_CAMERA, tripEnded],
    [INITIAL_CAMERA, overviewEnded],
    [driving, drive(3)],
    [free, drive(4)],
  ];
  // `toBe` compares identity, which is what lets React skip a render; an equal copy would fail
  // here.
  for (const [state, action] of idle) expect(cameraReducer(state, action)).toBe(state);
});

/**
 * One object for all calls, since a destination counts as new when it is another object, even with
 * the same coordinates.
 */
const HOME = { lat: 46, lon: 30 };
/**
 * Plain strings will do, because only the length and the identity of the list are looked at.
 */
const ROUTES = ['a'] as unknown as RouteSnapshot['alternatives'];
const MORE_ROUTES = ['a', 'b'] as unknown as RouteSnapshot['alternatives'];

it('shows each new route whole while the car stands, and again when other ways are found', () => {
  const standing = { camera: cameraReducer(INITIAL_CAMERA, overview), isMoving: false };
  const driving = { camera: INITIAL_CAMERA, isMoving: true };
  let seen: SeenRoute = {};
  const follow = (lengthM: number | null, alternatives?: RouteSnapshot['alternatives'], now = standing) => {
    const plan = lengthM !== null && { lengthM };
    const step = followRoute(seen, { destination: HOME, plan, alternatives } as RouteSnapshot, now);
    seen = step.seen;
    return [step.send, step.frames ?? false];
  };
  // A route without a plan, or one too short to need an overview, is not remembered, so it still
  // counts as new when its alternatives arrive two calls later.
  expect(follow(null)).toEqual([undefined, false]);
  expect(follow(900)).toEqual([undefined, false]);
  expect(follow(900, ROUTES)).toEqual(['overview', true]);
  expect(follow(900, ROUTES)).toEqual([undefined, false]);
  // Another list frames the route again but sends nothing, as the camera is still in the app's
  // overview.
  expect(follow(900, MORE_ROUTES)).toEqual([undefined, true]);
  expect(followRoute(seen, null, standing)).toEqual({ seen: {}, send: 'overviewEnded' });

  seen = {};
  // Setting off marks the route as seen without showing it, so the stop that follows brings no
  // late overview.
  expect(follow(5000, undefined, driving)).toEqual([undefined, false]);
  expect(follow(5000)).toEqual([undefined, false]);
});
