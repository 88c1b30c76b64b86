/**
 * Following the car with north at the top, following it with its way at the top and tilted, or left where the driver
 * or the app put it.
 */
export type CameraMode = 'follow' | 'follow-heading' | 'free';

export interface CameraState {
  mode: CameraMode;
  freeBy: 'driver' | 'app' | null;
  /** When the driver last moved the map. */
  touchMs: number;
  /** What the camera returns to on the road. */
  driving: 'follow' | 'follow-heading';
  /** The driver chose that with the camera button during this trip. */
  picked: boolean;
  /** What last changed the mode. */
  by: CameraAction['type'] | null;
  /** The free view shows the whole route. */
  overview: boolean;
}

/** Times are ms of any one clock. */
export type CameraAction =
  | { type: 'gesture'; nowMs: number }
  | { type: 'button'; onTrip: boolean }
  | { type: 'set'; mode: CameraMode }
  | { type: 'overview' }
  | { type: 'overviewEnded' }
  | { type: 'driving'; nowMs: number }
  | { type: 'tripEnded' };

export const INITIAL_CAMERA: CameraState = {
  mode: 'follow',
  freeBy: null,
  touchMs: Number.NEGATIVE_INFINITY,
  driving: 'follow-heading',
  picked: false,
  by: null,
  overview: false,
};

/** A driver who looks around gets the car back so long after the last touch. */
export const RETURN_AFTER_TOUCH_MS = 10_000;

/** The same record when nothing changes. */
export function cameraReducer(state: CameraState, action: CameraAction): CameraState {
  const next = { ...state, ...changeBy(state, action) };
  if (next.mode !== 'free' || action.type === 'set') next.overview = false;
  if (next.mode !== state.mode) next.by = action.type;
  const names = Object.keys(next) as (keyof CameraState)[];
  return names.every(name => next[name] === state[name]) ? state : next;
}

function changeBy(state: CameraState, action: CameraAction): Partial<CameraState> {
  const { mode, freeBy, touchMs, driving, picked, overview } = state;
  const returned = { mode: driving, freeBy: null };
  switch (action.type) {
    case 'gesture':
      return { mode: 'free', freeBy: 'driver', touchMs: action.nowMs };
    case 'button': {
      if (mode === 'free') return { mode: 'follow-heading', freeBy: null };
      const other = mode === 'follow' ? 'follow-heading' : 'follow';
      return { mode: other, ...(action.onTrip && { driving: other, picked: true }) };
    }
    case 'set':
      if (action.mode === mode && !overview) return {};
      return { mode: action.mode, freeBy: action.mode === 'free' ? 'app' : null };
    case 'overview':
      return { mode: 'free', freeBy: 'app', overview: true };
    case 'overviewEnded':
      return overview ? returned : {};
    case 'driving': {
      const isLookingAround = mode === 'free' && freeBy === 'driver' && !overview;
      return isLookingAround && action.nowMs - touchMs < RETURN_AFTER_TOUCH_MS ? {} : returned;
    }
    case 'tripEnded': {
      const fallsBack = mode === 'follow-heading' && !picked;
      return { driving: 'follow-heading', picked: false, ...(fallsBack && { mode: 'follow' }) };
    }
  }
}

/** For the trip log: why the camera changed its mode without being told to. */
export function changeReason(before: CameraState, { by }: CameraState): string | null {
  if (by === 'overviewEnded') return 'the route of its overview went';
  if (by !== 'driving') return null;
  if (before.mode !== 'free') return 'driving off';
  return before.freeBy === 'app' ? "driving, after the app's view" : 'driving, the map left alone';
}
