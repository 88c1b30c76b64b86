import type { ParticleFilter } from '../particleFilter';
import type { NavState } from './navState';

/**
 * Asks the map matcher something, or gives `otherwise` when there is none.
 *
 * A damaged map tile makes it throw at any question. Positioning must not end there: the matcher is dropped
 * until another road graph comes, and dead reckoning goes on without roads.
 */
export function askMatcher<T>(s: NavState, otherwise: T, ask: (matcher: ParticleFilter) => T): T {
  const { matcher } = s.map.roads;
  if (!matcher) return otherwise;
  try {
    return ask(matcher);
  } catch (error) {
    // A question within this one may have failed first, and said so.
    if (s.map.roads.matcher === matcher) {
      dropMatcher(s);
      s.onMatcherError(error);
    }
    return otherwise;
  }
}

export function dropMatcher({ map }: NavState): void {
  map.roads.drop();
  map.start.cancel();
}

export function isMatching(s: NavState): boolean {
  return s.map.roads.matcher?.isActive ?? false;
}

export function isMatchedOffRoad(s: NavState): boolean {
  return askMatcher(s, false, matcher => matcher.isActive && matcher.output().state === 'offroad');
}
