import { wrapAngle } from '../../geo/angle';
import { hypot } from '../../geo/portableMath';
import { type DrEkf, IX } from '../ekf';
import type { FirstFix } from './filterCopy';

/** Fixes share their error with their neighbours, so each tells less than it claims. */
const FIX_SIGMAS = 4;
const COURSE_SIGMA_RAD = 0.015;

/** The filter allows for the worst gyro. Most are truer by this factor, or more. */
const TRUER = 3;

/** So far apart the filter is right: the phone has turned in its mount, or houses reflected some fixes. */
const APART_M = 20;
const APART_SIGMAS = 4;

/**
 * Follows the fixes as the filter does, but believes the gyro more and each fix less, and learns the gyro's scale. It knows the
 * heading better for that, so copies that start where it is stay with the car for longer.
 */
export class SteadyFilter {
  ekf: DrEkf;

  constructor(
    filter: DrEkf,
    private readonly yawScaleSigma: number,
  ) {
    this.ekf = this.begin(filter);
  }

  predict(dtS: number, yawRate: number | null, gyroNoise: number): void {
    this.ekf.predict(dtS, yawRate, gyroNoise / TRUER);
  }

  /** Takes a fix that the filter has taken. */
  follow(filter: DrEkf, { e, n, sigmaM }: FirstFix, courseRad: number | null): void {
    const { ekf } = this;
    ekf.updatePosition(e - ekf.east, n - ekf.north, FIX_SIGMAS * sigmaM);
    if (courseRad !== null) ekf.updateHeading(courseRad - ekf.psi, COURSE_SIGMA_RAD);
    const apartM = hypot(ekf.east - filter.east, ekf.north - filter.north);
    const apartRad = Math.abs(wrapAngle(ekf.psi - filter.psi));
    if (apartM > APART_M || apartRad > APART_SIGMAS * hypot(ekf.psiSigma, filter.psiSigma)) {
      this.ekf = this.begin(filter);
    }
  }

  /** A copy of the filter where this one has the car. It claims no more than the filter, and after sharp bends less. */
  copyOf(filter: DrEkf): DrEkf {
    const copy = filter.clone();
    copy.x.set(this.ekf.x);
    copy.x[IX.KW] = filter.x[IX.KW];
    copy.inflateHeading(Math.sqrt(Math.max(0, this.ekf.variance(IX.PSI) - filter.variance(IX.PSI))));
    return copy;
  }

  private begin(filter: DrEkf): DrEkf {
    const ekf = filter.clone({ ...filter.config, learnYawScale: true });
    ekf.doubtYawScale(this.yawScaleSigma);
    return ekf;
  }
}
