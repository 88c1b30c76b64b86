import type { Navigator } from '../navigator';
import type { MatcherTimes, NavigatorView } from './navigatorHost';

const MAX_PARTICLES = 200;

/** Everything that is read of a navigator, at one moment. */
export interface NavigatorSnapshot
  extends Pick<
    Navigator,
    | 'mode'
    | 'lastTrustedFixUs'
    | 'distanceSinceTrustedM'
    | 'params'
    | 'gnssLagS'
    | 'gnssLagEstimate'
    | 'stats'
    | 'initialization'
    | 'parkedPose'
    | 'restsOnStoredPose'
    | 'drivePose'
  > {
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
    stats: { ...nav.stats },
    initialization: nav.initialization,
    parkedPose: nav.parkedPose,
    restsOnStoredPose: nav.restsOnStoredPose,
    drivePose: nav.drivePose,
  };
  if (withParticles) snapshot.particles = nav.mapMatchParticles(MAX_PARTICLES);
  return snapshot;
}

/** The latest snapshot of a navigator in another runtime, read like the navigator itself. */
export class SnapshotView implements NavigatorView {
  constructor(
    public snapshot: NavigatorSnapshot,
    readonly mapMatcher: MatcherTimes,
    private readonly askForParticles: () => void,
  ) {}

  get mode() {
    return this.snapshot.mode;
  }

  estimate() {
    return this.snapshot.estimate;
  }

  /** The trust when the snapshot was taken, whatever time is asked for. */
  trustAt() {
    return this.snapshot.trust;
  }

  get lastTrustedFixUs() {
    return this.snapshot.lastTrustedFixUs;
  }

  get distanceSinceTrustedM() {
    return this.snapshot.distanceSinceTrustedM;
  }

  get params() {
    return this.snapshot.params;
  }

  get gnssLagS() {
    return this.snapshot.gnssLagS;
  }

  get gnssLagEstimate() {
    return this.snapshot.gnssLagEstimate;
  }

  get stats() {
    return this.snapshot.stats;
  }

  get initialization() {
    return this.snapshot.initialization;
  }

  get parkedPose() {
    return this.snapshot.parkedPose;
  }

  get restsOnStoredPose() {
    return this.snapshot.restsOnStoredPose;
  }

  get drivePose() {
    return this.snapshot.drivePose;
  }

  /** Empty at first: asking is what makes the next snapshots carry them. */
  mapMatchParticles(most: number) {
    this.askForParticles();
    return this.snapshot.particles?.slice(0, most) ?? [];
  }
}
