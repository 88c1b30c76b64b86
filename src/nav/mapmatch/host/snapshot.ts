import type { Navigator } from '../navigator';
import type { MatcherTimes, NavigatorFacts, NavigatorView } from './navigatorHost';

const MAX_PARTICLES = 200;

/** Everything that is read of a navigator, at one moment. */
export interface NavigatorSnapshot extends NavigatorFacts {
  estimate: ReturnType<Navigator['estimate']>;
  trust: ReturnType<Navigator['trustAt']>;
  /** Only when somebody looks at them. */
  particles?: ReturnType<Navigator['mapMatchParticles']>;
}

export function snapshotOf(nav: Navigator, tUs: number, withParticles: boolean): NavigatorSnapshot {
  const snapshot: NavigatorSnapshot = {
    mode: nav.mode,
    estimate: nav.estimate(),
    trust: nav.trustAt(tUs),
    lastTrustedFixUs: nav.lastTrustedFixUs,
    distanceSinceTrustedM: nav.distanceSinceTrustedM,
    params: nav.params,
    gnssLagS: nav.gnssLagS,
    gnssLagEstimate: nav.gnssLagEstimate,
    gyroRest: nav.gyroRest,
    refusedFix: nav.refusedFix,
    stats: { ...nav.stats },
    initialization: nav.initialization,
    parkedPose: nav.parkedPose,
    restsOnStoredPose: nav.restsOnStoredPose,
    drivePose: nav.drivePose,
  };
  if (withParticles) snapshot.particles = nav.mapMatchParticles(MAX_PARTICLES);
  return snapshot;
}

/** A navigator in another runtime, read like the navigator itself. */
export function viewOf(
  { estimate, trust, particles = [], ...facts }: NavigatorSnapshot,
  mapMatcher: MatcherTimes,
  askForParticles: () => void,
): NavigatorView {
  return {
    ...facts,
    mapMatcher,
    estimate: () => estimate,
    // That of the snapshot's moment, whatever time is asked for.
    trustAt: () => trust,
    // Empty at first: asking is what makes the next snapshots carry them.
    mapMatchParticles(most) {
      askForParticles();
      return particles.slice(0, most);
    },
  };
}
