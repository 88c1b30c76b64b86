import type { Translate } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { Maneuver, ManeuverKind } from '../routing/maneuver';
import type { RouteFailureWord } from '../routing/routeSnapshot';

/** Names of the app's icons. */
export const MANEUVER_ICON = {
  depart: 'straight',
  'slight-left': 'turn_slight_left',
  'slight-right': 'turn_slight_right',
  left: 'turn_left',
  right: 'turn_right',
  'sharp-left': 'turn_sharp_left',
  'sharp-right': 'turn_sharp_right',
  'keep-left': 'fork_left',
  'keep-right': 'fork_right',
  'u-turn': 'u_turn_left',
  roundabout: 'roundabout_left',
  arrive: 'flag',
  stop: 'flag',
} as const satisfies Record<ManeuverKind, string>;

export const MANEUVER_TEXT: Record<ManeuverKind, TextKey> = {
  depart: 'mDepart',
  'slight-left': 'mSlightLeft',
  'slight-right': 'mSlightRight',
  left: 'mLeft',
  right: 'mRight',
  'sharp-left': 'mSharpLeft',
  'sharp-right': 'mSharpRight',
  'keep-left': 'mKeepLeft',
  'keep-right': 'mKeepRight',
  'u-turn': 'mUTurn',
  roundabout: 'mRoundabout',
  arrive: 'mArrive',
  stop: 'mStop',
};

/** Why there is no route. */
export const PROBLEM_TEXT: Record<RouteFailureWord, TextKey> = {
  'no-road-graph': 'routeNoRoadGraph',
  'no-position': 'routeNoPosition',
  'no-road-at-start': 'routeNoRoadAtStart',
  'no-road-at-destination': 'routeNoRoadAtDestination',
  'no-route': 'routeNoRoute',
  'too-far': 'routeTooFar',
  'outside-region': 'routeOutsideRegionFailed',
  'too-many-stops': 'routeTooManyStops',
};

const STOP_TEXT: Record<string, TextKey> = { left: 'mStopLeft', right: 'mStopRight' };

export function maneuverInstruction({ kind, exit = 1, side }: Maneuver, t: Translate): string {
  if (kind === 'stop') return t((side && STOP_TEXT[side]) ?? 'mStop');
  return fill(t(MANEUVER_TEXT[kind]), { n: exit });
}

/** How much longer another route takes. */
export function formatAlternativeDelta(deltaS: number, t: Translate): string {
  const minutes = Math.round(Math.abs(deltaS) / 60);
  if (minutes === 0) return t('alternativeSame');
  return fill(t(deltaS > 0 ? 'alternativeSlower' : 'alternativeFaster'), { n: minutes });
}
