import { radians } from '../degrees';
import { FEED_FLAG_DOUBT, FEED_FLAG_HIDDEN, FEED_FLAG_SNAP, type LatLon } from './types';

/** A position that isn't led ahead is a slow or standing car: it settles in this time. */
const SETTLE_MS = 300;
/** The compass turns the cone this fast, however long the way to the position takes. */
const TURN_MS = 120;
/**
 * Satellites move a standing car about, and its direction is never quite at rest. Each step has the whole map drawn anew,
 * so the puck waits until there is something to see.
 */
const STANDING = { mps: 0.1, m: 1 };
const UNSEEN = { deg: 0.1, circleM: 1 };
const M_PER_DEG = 111_195;

export interface PuckPose extends LatLon {
  accuracyM: number;
  /** Degrees from north; null: no direction, so no cone. */
  courseDeg: number | null;
  /** Half the cone's opening; null: the style's own. */
  halfDeg: number | null;
  doubt: boolean;
  hidden: boolean;
}

/** What the app says of the puck from time to time; between two of these it glides. */
export interface PuckNews extends LatLon {
  /** The car is within so much of the puck. */
  accuracyM: number;
  courseDeg: number;
  speedMps: number;
  leadMs: number;
  flags: number;
  halfDeg: number;
}

interface Glide<Value> {
  from: Value;
  to: Value;
  startMs: number;
  endMs: number;
}

/** Where the puck is between two fed positions. */
export interface PuckMotion {
  place: Glide<LatLon>;
  course: Glide<number> | null;
  accuracyM: number;
  halfDeg: number | null;
  doubt: boolean;
  hidden: boolean;
}

/** The motion after a fed position, the same object when there is nothing new to see. The first one of all jumps. */
export function feedPuck(before: PuckMotion | null, feed: PuckNews, nowMs: number): PuckMotion {
  const jumps = before === null || (feed.flags & FEED_FLAG_SNAP) !== 0;
  const next: PuckMotion = {
    place: nextPlace(jumps ? null : before.place, feed, nowMs),
    course: Number.isNaN(feed.courseDeg)
      ? null
      : nextCourse(jumps ? null : before.course, feed.courseDeg, nowMs),
    accuracyM:
      before && Math.abs(feed.accuracyM - before.accuracyM) < UNSEEN.circleM
        ? before.accuracyM
        : feed.accuracyM,
    halfDeg: Number.isNaN(feed.halfDeg) ? null : feed.halfDeg,
    doubt: (feed.flags & FEED_FLAG_DOUBT) !== 0,
    hidden: (feed.flags & FEED_FLAG_HIDDEN) !== 0,
  };
  return before && isSame(before, next) ? before : next;
}

function isSame(a: PuckMotion, b: PuckMotion): boolean {
  return (Object.keys(a) as (keyof PuckMotion)[]).every(name => a[name] === b[name]);
}

export function puckPose(motion: PuckMotion, nowMs: number): PuckPose {
  const { place, course } = motion;
  const way = share(place, nowMs);
  return {
    lat: between(place.from.lat, place.to.lat, way),
    lon: between(place.from.lon, place.to.lon, way),
    courseDeg: course && wrapDeg(between(course.from, course.to, share(course, nowMs))),
    accuracyM: motion.accuracyM,
    halfDeg: motion.halfDeg,
    doubt: motion.doubt,
    hidden: motion.hidden,
  };
}

/** Where the puck will be if it goes on as it does now, whatever the next news says. */
export function poseAhead(motion: PuckMotion, nowMs: number, aheadMs: number): PuckPose {
  const { place } = motion;
  const pose = puckPose(motion, nowMs + aheadMs);
  if (nowMs >= place.endMs) return pose;
  const way = (nowMs + aheadMs - place.startMs) / (place.endMs - place.startMs);
  return {
    ...pose,
    lat: between(place.from.lat, place.to.lat, way),
    lon: between(place.from.lon, place.to.lon, way),
  };
}

export function isGliding(motion: PuckMotion, nowMs: number): boolean {
  return nowMs < motion.place.endMs || (motion.course !== null && nowMs < motion.course.endMs);
}

function nextPlace(
  before: Glide<LatLon> | null,
  { lat, lon, speedMps, leadMs }: PuckNews,
  nowMs: number,
): Glide<LatLon> {
  const to = { lat, lon };
  if (!before) return { from: to, to, startMs: nowMs, endMs: nowMs };
  // The same place again only brings a new course or flag; starting over would slow the way to it.
  if (metresBetween(before.to, to) <= (speedMps < STANDING.mps ? STANDING.m : 0)) return before;
  const way = share(before, nowMs);
  const from = {
    lat: between(before.from.lat, before.to.lat, way),
    lon: between(before.from.lon, before.to.lon, way),
  };
  return { from, to, startMs: nowMs, endMs: nowMs + (leadMs || SETTLE_MS) };
}

function nextCourse(before: Glide<number> | null, courseDeg: number, nowMs: number): Glide<number> {
  if (!before) return { from: courseDeg, to: courseDeg, startMs: nowMs, endMs: nowMs };
  if (Math.abs(turnDeg(before.to, courseDeg)) < UNSEEN.deg) return before;
  const from = between(before.from, before.to, share(before, nowMs));
  return { from, to: from + turnDeg(from, courseDeg), startMs: nowMs, endMs: nowMs + TURN_MS };
}

function share({ startMs, endMs }: Glide<unknown>, nowMs: number): number {
  // A frame's time is that of its beginning, which may lie before the last feed.
  return nowMs >= endMs ? 1 : Math.max(0, (nowMs - startMs) / (endMs - startMs));
}

/** Good for a few streets. */
function metresBetween(a: LatLon, b: LatLon): number {
  const eastDeg = (b.lon - a.lon) * Math.cos(radians(a.lat));
  return M_PER_DEG * Math.hypot(b.lat - a.lat, eastDeg);
}

export function between(from: number, to: number, way: number): number {
  return from + (to - from) * way;
}

/** The shorter turn from one direction to another, -180 to 180, positive to the right. */
export function turnDeg(from: number, to: number): number {
  return wrapDeg(to - from + 180) - 180;
}

function wrapDeg(degrees: number): number {
  return ((degrees % 360) + 360) % 360;
}
