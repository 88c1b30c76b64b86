import { wrapAngle } from '../../nav/geo/angle';
import { type LatLon, LocalFrame } from '../../nav/geo/frame';
import { shareNearest } from '../../nav/geo/lines';

export const DRIVE_CRUISE_MPS = 50 / 3.6;
export const DRIVE_ACCEL_MPS2 = 1.5;
export const DRIVE_BRAKE_MPS2 = 1.5;

/** Slow enough to stop at the end, fast enough to reach it. */
const LAST_METRES_MPS = 1;
/** The speed through a bend, by how far it turns; the first that fits. */
const BEND_SPEEDS = [
  { turnRad: 1.2, mps: 4.5 },
  { turnRad: 0.6, mps: 7 },
  { turnRad: 0.25, mps: 10 },
];
/** A bend is measured from here before a point to here behind it. */
const BEND_REACH_M = 15;
const LOOK_AHEAD_M = 200;
/** The car points along a chord this long that ends just ahead of it. */
const CAR_CHORD = { lengthM: 2, aheadM: 1 };
/** Half of the chords whose turn against one another, over one metre, is the turn rate: short ones would jerk. */
const TURN_REACH_M = 6;

/** A car on its line. */
export interface DrivePoint extends LatLon {
  /** −π to π, clockwise from north. */
  headingRad: number;
  speedMps: number;
  /** At the end of the line, where the car stands. */
  arrived: boolean;
}

type Metres = [east: number, north: number];

/** Drives one car along a line: up to the cruise speed, slower through bends, and to a stop at the end. */
export class RouteDrive {
  /** May be changed on the way. No point of the line is passed faster than `DRIVE_CRUISE_MPS`, though. */
  cruiseMps = DRIVE_CRUISE_MPS;
  private readonly frame: LocalFrame;
  private readonly line: Metres[];
  /** Metres along the line at each point. */
  private readonly cum: number[] = [0];
  private readonly pointMps: number[];
  private atM: number;

  /** Begins at the point of the line that is nearest to `start`, or else at the first. */
  constructor(
    points: readonly LatLon[],
    start?: LatLon,
    private speedMps = 0,
  ) {
    if (points.length === 0) throw new Error('a route with no points');
    this.frame = new LocalFrame(points[0]);
    this.line = points.map(point => this.frame.toEnu(point));
    for (let i = 1; i < points.length; i++) {
      this.cum.push(this.cum[i - 1] + distance(this.line[i - 1], this.line[i]));
    }
    this.pointMps = this.cum.map((_, i) => this.bendMps(i));
    this.atM = start ? this.nearest(this.frame.toEnu(start)) : 0;
  }

  get lengthM(): number {
    return this.cum[this.cum.length - 1];
  }

  get alongM(): number {
    return this.atM;
  }

  /** Metres along the line at that point of it. */
  alongTo(index: number): number {
    return this.cum[Math.min(Math.max(index, 0), this.cum.length - 1)];
  }

  step(dtS: number): DrivePoint {
    if (this.atM < this.lengthM) {
      const before = this.speedMps;
      const after = Math.min(this.allowedMps(), before + DRIVE_ACCEL_MPS2 * dtS);
      this.atM = Math.min(this.lengthM, this.atM + ((before + after) / 2) * dtS);
      this.speedMps = this.atM < this.lengthM ? after : 0;
    }
    return this.point();
  }

  point(): DrivePoint {
    const arrived = this.atM >= this.lengthM;
    const aheadM = Math.min(this.atM + CAR_CHORD.aheadM, this.lengthM);
    return {
      ...this.frame.toCoordinate(...this.at(this.atM)),
      headingRad: this.headingBetween(Math.max(aheadM - CAR_CHORD.lengthM, 0), aheadM),
      speedMps: arrived ? 0 : this.speedMps,
      arrived,
    };
  }

  /** rad/s, positive to the left. */
  yawRate(): number {
    if (this.atM >= this.lengthM) return 0;
    const headingAt = (m: number) => this.headingBetween(m - TURN_REACH_M, m + TURN_REACH_M);
    return -wrapAngle(headingAt(this.atM + 0.5) - headingAt(this.atM - 0.5)) * this.speedMps;
  }

  /** What the bends within sight and the end of the line leave of the cruise speed. */
  allowedMps(): number {
    const { cum, pointMps, atM } = this;
    let allowed = Math.max(LAST_METRES_MPS, braking(0, this.lengthM - atM));
    for (let i = this.indexAt(atM) + 1; i < cum.length - 1 && cum[i] - atM <= LOOK_AHEAD_M; i++) {
      allowed = Math.min(allowed, braking(pointMps[i], cum[i] - atM));
    }
    return Math.min(this.cruiseMps, allowed);
  }

  /** The segment that holds this distance along; segment i begins at point i. */
  indexAt(distanceM: number): number {
    let low = 0;
    let high = Math.max(0, this.cum.length - 2);
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (this.cum[middle] <= distanceM) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  at(distanceM: number): Metres {
    const { line, cum } = this;
    const clamped = Math.min(Math.max(distanceM, 0), this.lengthM);
    const i = this.indexAt(clamped);
    const [a, b = a] = line.slice(i, i + 2);
    const lengthM = cum[i + 1] - cum[i];
    const share = lengthM > 0 ? (clamped - cum[i]) / lengthM : 0;
    return [a[0] + share * (b[0] - a[0]), a[1] + share * (b[1] - a[1])];
  }

  /** The distance along of the line's nearest point; of equally near ones the first. */
  nearest([east, north]: Metres): number {
    const { line, cum } = this;
    let best = { awayM: Infinity, alongM: 0 };
    for (let i = 0; i + 1 < line.length; i++) {
      const [e, n] = [line[i][0] - east, line[i][1] - north];
      const [de, dn] = [line[i + 1][0] - line[i][0], line[i + 1][1] - line[i][1]];
      const t = shareNearest(e, n, de, dn);
      const awayM = Math.hypot(e + t * de, n + t * dn);
      if (awayM < best.awayM) best = { awayM, alongM: cum[i] + t * Math.hypot(de, dn) };
    }
    return best.alongM;
  }

  private bendMps(i: number): number {
    const { cum } = this;
    if (i === 0 || i === cum.length - 1) return DRIVE_CRUISE_MPS;
    const arrival = this.headingBetween(cum[i] - BEND_REACH_M, cum[i]);
    const departure = this.headingBetween(cum[i], cum[i] + BEND_REACH_M);
    const turned = Math.abs(wrapAngle(departure - arrival));
    return BEND_SPEEDS.find(({ turnRad }) => turned >= turnRad)?.mps ?? DRIVE_CRUISE_MPS;
  }

  private headingBetween(fromM: number, toM: number): number {
    const [from, to] = [this.at(fromM), this.at(toM)];
    return Math.atan2(to[0] - from[0], to[1] - from[1]);
  }
}

/** The speed from which the car can brake to another within a distance. */
function braking(toMps: number, withinM: number): number {
  return Math.sqrt(toMps * toMps + 2 * DRIVE_BRAKE_MPS2 * withinM);
}

function distance(a: Metres, b: Metres): number {
  return Math.hypot(b[0] - a[0], b[1] - a[1]);
}
