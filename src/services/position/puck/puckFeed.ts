import { angleBetween, compassAngle, deg } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import type { AdvanceEvent, ShownPosition } from '../shownPosition';
import { ahead, type Metres, metresFrom, movedBy } from './localMetres';

/** Slower cars are drawn where they are, without a lead. */
export const FEED_MIN_SPEED_MPS = 2;
/** Farther from the pose before, the puck jumps instead of gliding. */
export const FEED_SNAP_M = 80;
const SNAP_TURN_DEG = 90;
/** Smaller differences between estimate and published heading would only make the puck tremble. */
const HEADING_HYSTERESIS_RAD = Math.PI / 60;

const FIRST_INTERVAL_MS = 100;
const KEPT_INTERVALS = 6;
const LONGEST_INTERVAL_MS = 2000;
const LEAD_MS = { min: 50, max: 1000 };
const FRESH_ESTIMATE_MS = 1000;
const CARRIED_FOR_S = 2;

/** Where the puck shall be `leadMs` from now. */
export interface PuckPose extends LatLon {
  /** [0, 360), NaN without a heading. */
  courseDeg: number;
  speedMps: number;
  accuracyM: number;
  leadMs: number;
  /** Jump there instead of gliding. */
  snap: boolean;
  /** The satellites are not to be trusted just now, or the dot itself. */
  doubt: boolean;
}

interface Fed<Event> {
  event: Event;
  atMs: number;
}

type MovingPosition = ShownPosition & { headingRad: number; speedMps: number };

/** Whether the puck is led and moved between publications. */
export function fedMoving(position: ShownPosition): position is MovingPosition {
  const { headingRad, speedMps = 0, source } = position;
  return headingRad !== undefined && speedMps >= FEED_MIN_SPEED_MPS && source !== 'manual';
}

/**
 * Makes one stream of puck poses out of published positions, which come now and then, and the estimates between
 * them. Each pose lies ahead by the usual time until the next one, so the puck arrives there when that comes.
 */
export class PuckFeed {
  private readonly intervals: number[] = [];
  private published: Fed<ShownPosition> | null = null;
  private publishedMs: number | null = null;
  private estimated: Fed<AdvanceEvent> | null = null;
  /** The estimate at the time of the last publication: later ones move the dot by what they differ from it. */
  private base: AdvanceEvent | null = null;
  private last: (PuckPose & Pick<ShownPosition, 'source'>) | null = null;

  /** Any clock in ms; only differences count. */
  constructor(private readonly nowMs: () => number) {}

  publish(position: ShownPosition | null): PuckPose | null {
    const atMs = this.nowMs();
    if (this.publishedMs !== null && !this.freshEstimate(atMs)) this.measure(atMs - this.publishedMs);
    this.publishedMs = atMs;
    this.published = position && { event: position, atMs };
    this.base = this.estimated?.event ?? null;
    if (!position) {
      this.last = null;
      return null;
    }
    if (!fedMoving(position)) return this.pose(position, [0, 0], position.headingRad, 0);
    const heading = steered(position.headingRad, this.freshEstimate(atMs)?.headingRad);
    return this.pose(position, [0, 0], heading, this.interval);
  }

  advance(estimate: AdvanceEvent): PuckPose | null {
    const atMs = this.nowMs();
    if (this.estimated) this.measure(atMs - this.estimated.atMs);
    this.estimated = { event: estimate, atMs };
    const { published, base } = this;
    if (!published || !fedMoving(published.event)) return null;
    const position = published.event;
    if (estimate.headingRad === undefined) {
      const seconds = Math.min(CARRIED_FOR_S, (atMs - published.atMs) / 1000);
      const carried = ahead(position.headingRad, position.speedMps * seconds);
      return this.pose(position, carried, position.headingRad, this.interval);
    }
    if (!base) return null;
    const heading = steered(position.headingRad, estimate.headingRad);
    return this.pose(position, metresFrom(base, estimate), heading, this.interval);
  }

  private freshEstimate(atMs: number): AdvanceEvent | null {
    const { estimated } = this;
    return estimated && atMs - estimated.atMs <= FRESH_ESTIMATE_MS ? estimated.event : null;
  }

  private get interval(): number {
    return this.intervals.length > 0 ? Math.max(...this.intervals) : FIRST_INTERVAL_MS;
  }

  private measure(gapMs: number): void {
    if (!(gapMs > 0 && gapMs < LONGEST_INTERVAL_MS)) return;
    this.intervals.push(gapMs);
    if (this.intervals.length > KEPT_INTERVALS) this.intervals.shift();
  }

  private pose(
    position: ShownPosition,
    [east, north]: Metres,
    headingRad: number | undefined,
    intervalMs: number,
  ): PuckPose {
    const { speedMps = 0, accuracyM, source, trust, poseQuestion } = position;
    const doubt = trust !== 'TRUSTED' || poseQuestion !== undefined;
    const leadMs = intervalMs > 0 ? Math.min(LEAD_MS.max, Math.max(LEAD_MS.min, intervalMs)) : 0;
    const lead = headingRad === undefined ? [0, 0] : ahead(headingRad, (speedMps * leadMs) / 1000);
    const place = movedBy(position, [east + lead[0], north + lead[1]]);
    const courseDeg = headingRad === undefined ? Number.NaN : deg(compassAngle(headingRad));
    const { last } = this;
    const snap =
      !last ||
      Math.hypot(...metresFrom(last, place)) > FEED_SNAP_M ||
      turnDeg(last.courseDeg, courseDeg) > SNAP_TURN_DEG ||
      (last.source === 'manual') !== (source === 'manual');
    const pose = { ...place, courseDeg, speedMps, accuracyM, leadMs, snap, doubt };
    this.last = { ...pose, source };
    return pose;
  }
}

function steered(publishedRad: number, estimateRad: number | undefined): number {
  if (estimateRad === undefined) return publishedRad;
  return angleBetween(estimateRad, publishedRad) > HEADING_HYSTERESIS_RAD ? estimateRad : publishedRad;
}

/** NaN, which is no turn, when a course is missing. */
function turnDeg(a: number, b: number): number {
  const difference = Math.abs(a - b);
  return Math.min(difference, 360 - difference);
}
