import { wrapAngle } from '../geo/angle';
import { type LatLon, LocalFrame } from '../geo/frame';
import { cos, sin } from '../geo/portableMath';
import type { Pose } from './navigator/relativeTrack';

export const DEFAULT_GNSS_LAG_CONFIG = {
  // The grid of lags that are tried, in seconds.
  minLagS: -0.5,
  maxLagS: 1.5,
  stepS: 0.05,
  windowS: 30,
  /** A new window ends every so often. */
  windowStepS: 10,
  minFixes: 25,
  /** On a straight road every lag fits: only a turn has a time. */
  minTurnRad: Math.PI / 6,
  minSpeedMps: 3,
  maxAccuracyM: 10,
  minWindows: 6,
};

export type GnssLagConfig = typeof DEFAULT_GNSS_LAG_CONFIG;

export interface GnssLagEstimate {
  /** A fix shows where the car was this many seconds before the fix's time. */
  lagS: number;
  windows: number;
  rmsM: number;
}

interface TrackPoint {
  tUs: number;
  e: number;
  n: number;
  psi: number;
  speed: number;
  speedUs: number;
}

interface TimedFix {
  tUs: number;
  coord: LatLon;
}

const SECOND_US = 1_000_000;
/** The car's speed is so much older than the heading beside it: it was on its way, and holds until the next reading. */
const SPEED_LATE_US = { obd: 350_000, can: 150_000 };
const MIN_TRACK_STEP_US = 100_000;
/** Track and fixes are kept this much longer than a window can reach. */
const SPARE_S = 2;

/**
 * Learns how late the phone's satellite fixes are. In every window with a turn it lays the dead-reckoned track
 * beside the fixes, once for each lag, and sees with which lag the two shapes agree best over the whole drive.
 */
export class GnssLagEstimator {
  private readonly config: GnssLagConfig;
  private readonly lags: readonly number[];
  /** Squared residuals of each lag, summed over all windows. */
  private readonly squares: Float64Array;
  private track: TrackPoint[] = [];
  private fixes: TimedFix[] = [];
  private windows = 0;
  private points = 0;
  private nextWindowEndUs: number | null = null;
  /** As of the last window. */
  private known: GnssLagEstimate | null = null;

  constructor(config: Partial<GnssLagConfig> = {}) {
    this.config = { ...DEFAULT_GNSS_LAG_CONFIG, ...config };
    const { minLagS, maxLagS, stepS } = this.config;
    const steps = Math.floor((maxLagS - minLagS) / stepS + 1e-9);
    this.lags = Array.from({ length: steps + 1 }, (_, i) => Math.round((minLagS + i * stepS) * 1000) / 1000);
    this.squares = new Float64Array(this.lags.length);
  }

  /** A point of the relative track, of any origin and rotation. */
  onTrack(tUs: number, { e, n, psi }: Pose, speed: number, source: 'obd' | 'can' = 'obd'): void {
    const last = this.track.at(-1);
    if (last && tUs - last.tUs < MIN_TRACK_STEP_US) return;
    this.track.push({ tUs, e, n, psi, speed, speedUs: tUs - SPEED_LATE_US[source] });
    const horizonUs = tUs - (this.config.windowS + this.config.maxLagS + SPARE_S) * SECOND_US;
    dropBefore(this.track, horizonUs);
    dropBefore(this.fixes, horizonUs);
  }

  /** The track since the last point cannot be trusted. */
  breakTrack(): void {
    if (this.track.length > 0) this.track = [];
    if (this.fixes.length > 0) this.fixes = [];
  }

  /** The track so far was bent, and what was learnt from it is worth nothing. */
  startOver(): void {
    this.breakTrack();
    this.squares.fill(0);
    this.points = this.windows = 0;
    this.known = null;
  }

  onFix(tUs: number, coord: LatLon, hAccM: number, isSatellite: boolean): void {
    if (!isSatellite || hAccM > this.config.maxAccuracyM) return;
    this.fixes.push({ tUs, coord });
    this.nextWindowEndUs ??= tUs + this.config.windowS * SECOND_US;
    if (tUs < this.nextWindowEndUs) return;
    this.evaluate(this.nextWindowEndUs);
    this.nextWindowEndUs += this.config.windowStepS * SECOND_US;
  }

  /** Null until enough turns were seen, and while the best lag may lie outside the grid. */
  estimate(): GnssLagEstimate | null {
    return this.known;
  }

  private bestLag(): GnssLagEstimate | null {
    if (this.windows < this.config.minWindows) return null;
    let best = 0;
    this.squares.forEach((sum, i) => {
      if (sum < this.squares[best]) best = i;
    });
    if (best === 0 || best === this.lags.length - 1) return null;
    return {
      lagS: this.lags[best],
      windows: this.windows,
      rmsM: Math.sqrt(this.squares[best] / this.points),
    };
  }

  private evaluate(endUs: number): void {
    const startUs = endUs - this.config.windowS * SECOND_US;
    const fixes = this.fixes.filter(fix => fix.tUs >= startUs && fix.tUs < endUs);
    if (fixes.length < this.config.minFixes || !this.tells(fixes)) return;

    const track = withSpeedsInTime(this.track);
    const frame = new LocalFrame(fixes[0].coord);
    const world = fixes.flatMap(fix => frame.toEnu(fix.coord));
    const driven = new Float64Array(world.length);
    this.lags.forEach((lagS, i) => {
      fixes.forEach((fix, k) => {
        const at = pointAt(track, fix.tUs - lagS * SECOND_US)!;
        driven[2 * k] = at.e;
        driven[2 * k + 1] = at.n;
      });
      this.squares[i] += similarityResidual(driven, world);
    });
    this.points += fixes.length;
    this.windows += 1;
    this.known = this.bestLag();
  }

  /** Whether the car drove fast enough and turned, on a track that covers every lag of the grid. */
  private tells(fixes: readonly TimedFix[]): boolean {
    const { minLagS, maxLagS, minSpeedMps, minTurnRad } = this.config;
    let heading: number | null = null;
    let least = 0;
    let greatest = 0;
    let turned = 0;
    for (const { tUs } of fixes) {
      const latest = pointAt(this.track, tUs - minLagS * SECOND_US);
      if (!latest || !pointAt(this.track, tUs - maxLagS * SECOND_US)) return false;
      if (latest.speed < minSpeedMps) return false;
      if (heading !== null) turned += wrapAngle(latest.psi - heading);
      heading = latest.psi;
      least = Math.min(least, turned);
      greatest = Math.max(greatest, turned);
    }
    return greatest - least >= minTurnRad;
  }
}

function pointAt(track: readonly TrackPoint[], tUs: number): TrackPoint | null {
  if (track.length === 0 || tUs < track[0].tUs || tUs > track[track.length - 1].tUs) return null;
  let low = 0;
  let high = track.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (track[middle].tUs <= tUs) low = middle;
    else high = middle;
  }
  const a = track[low];
  const b = track[high];
  const f = (tUs - a.tUs) / Math.max(1, b.tUs - a.tUs);
  return {
    tUs,
    e: a.e + f * (b.e - a.e),
    n: a.n + f * (b.n - a.n),
    psi: a.psi,
    speed: a.speed + f * (b.speed - a.speed),
    speedUs: a.speedUs,
  };
}

/** The same way with each speed at the time when the car had it. Otherwise every braking would tell of too small a lag. */
function withSpeedsInTime(track: readonly TrackPoint[]): TrackPoint[] {
  let { e, n } = track[0];
  let later = 0;
  return track.map((point, i) => {
    const before = track[Math.max(0, i - 1)];
    while (later < track.length - 1 && track[later].speedUs < before.tUs) later += 1;
    const halfM = (track[later].speed * (point.tUs - before.tUs)) / SECOND_US / 2;
    e += halfM * (sin(before.psi) + sin(point.psi));
    n += halfM * (cos(before.psi) + cos(point.psi));
    return { ...point, e, n };
  });
}

/**
 * Squared distances between the points of `b` and those of `a` after the best rotation, scale and shift of `a`:
 * what is left is a difference of shape. Both lists hold e and n by turns.
 */
export function similarityResidual(a: ArrayLike<number>, b: ArrayLike<number>): number {
  const count = a.length / 2;
  const centre = [0, 0, 0, 0];
  for (let i = 0; i < a.length; i += 2) {
    centre[0] += a[i] / count;
    centre[1] += a[i + 1] / count;
    centre[2] += b[i] / count;
    centre[3] += b[i + 1] / count;
  }
  let spreadA = 0;
  let spreadB = 0;
  let dot = 0;
  let cross = 0;
  for (let i = 0; i < a.length; i += 2) {
    const ax = a[i] - centre[0];
    const ay = a[i + 1] - centre[1];
    const bx = b[i] - centre[2];
    const by = b[i + 1] - centre[3];
    spreadA += ax * ax + ay * ay;
    spreadB += bx * bx + by * by;
    dot += ax * bx + ay * by;
    cross += ax * by - ay * bx;
  }
  return spreadA > 0 ? Math.max(0, spreadB - (dot * dot + cross * cross) / spreadA) : spreadB;
}

/** Removes the entries older than `tUs` from the front of a list in time order. */
function dropBefore(list: { tUs: number }[], tUs: number): void {
  while (list.length > 0 && list[0].tUs < tUs) list.shift();
}
