import type { EngineState } from '../../nav/mapmatch/inputs';

/*
 * Trip files store these words as their place in the list, so a list may only grow at its end.
 * The adapter's status words and the flags of fixes have their tables where they arise.
 */

export const ENGINE_STATE_CODES = [
  'unknown',
  'ignition-off',
  'engine-off',
  'engine-running',
] as const satisfies EngineState[];

export const TRIP_EVENTS = { start: 0, end: 1, linkLost: 2, linkRestored: 3, marker: 4 } as const;

export const END_REASONS = { ignitionOff: 0, parkedTimeout: 1, linkTimeout: 2, manual: 3 } as const;

export const END_REASON_CODES = {
  'ignition-off': END_REASONS.ignitionOff,
  'parked-timeout': END_REASONS.parkedTimeout,
  'link-timeout': END_REASONS.linkTimeout,
  manual: END_REASONS.manual,
} as const;

export const LINK_STATE_CODES = [
  'idle',
  // No longer a state of the link; it keeps its place.
  'discovering',
  'connecting',
  'probing',
  'standby',
  'initializing',
  'polling',
  'reconnecting',
  'error',
] as const;

export const NAV_MODE_CODES = ['none', 'anchored', 'dr'] as const;
export const NAV_SOURCE_CODES = ['gnss', 'fused', 'dr', 'manual'] as const;
export const NAV_TRUST_CODES = ['TRUSTED', 'UNTRUSTED', 'REACQUIRING', 'NO_FIX'] as const;
export const NAV_POSE_CODES = ['none', 'unverified', 'confirmed', 'rejected', 'behind', 'kept'] as const;
export const NAV_MAPMATCH_STATE_CODES = ['off', 'init', 'tracking', 'multimodal', 'offroad'] as const;

export const ROUTE_REASON_CODES = [
  'new',
  'off-route',
  'resume',
  'alternative',
  'placed',
  'stops',
  'stop-back',
] as const;

export const ROUTE_STATUS_CODES = [
  'done',
  'no-road-at-start',
  'no-road-at-destination',
  'no-route',
  'too-far',
  'cancelled',
] as const;

export const ROUTE_STATE_CODES = ['on', 'leaving', 'off', 'unsure', 'arrived'] as const;
export const ROUTE_SIDE_CODES = ['none', 'left', 'right'] as const;

export const ROUTE_STOP_CATEGORY_CODES = [
  'none',
  'fuel',
  'charging',
  'cafe',
  'food',
  'pharmacy',
  'parking',
] as const;

export const ROUTE_MANEUVER_CODES = [
  'depart',
  'slight-left',
  'slight-right',
  'left',
  'right',
  'sharp-left',
  'sharp-right',
  'keep-left',
  'keep-right',
  'u-turn',
  'roundabout',
  'arrive',
  'stop',
] as const;

export const CAN_WINDOW_FLAGS = { endedItself: 1, bufferFull: 2, stopRetried: 4 } as const;
export const CAN_REOPEN_CODES = ['open', 'bare', 'wildcard', 'setup'] as const;
/** In place of the stop's duration when there was none to measure. */
export const CAN_STOP_NONE = 65_535;

export const THERMAL_CODES = ['nominal', 'fair', 'serious', 'critical'] as const;
export const APP_STATE_CODES = ['active', 'inactive', 'background', 'unknown'] as const;
export const APP_STATS_FLAGS = { lowPower: 1 } as const;

/** Who speaks in a log line. */
export const LOG_TAGS = { elm: 1, link: 2, app: 5 } as const;
export type LogTag = (typeof LOG_TAGS)[keyof typeof LOG_TAGS];
