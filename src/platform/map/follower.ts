import type { Map as MapLibreMap } from 'maplibre-gl';
import { nowMs } from '../clock';
import type { Unsubscribe } from '../emitter';
import { createDrift } from './drift';
import {
  type Follow,
  followLook,
  hasArrived,
  isSameLook,
  isTurning,
  type Look,
  startFollow,
} from './followLook';
import { groundAt } from './puckGround';
import {
  feedPuck,
  isGliding,
  type PuckMotion,
  type PuckNews,
  type PuckPose,
  poseAhead,
  puckPose,
} from './puckMotion';
import type { PuckStyle } from './puckShape';
import { createPuckView } from './puckView';
import type { SteppedMap } from './steppedMap';
import type { Tracking } from './types';

/** A tap holds the map still; afterwards the camera catches up in this time. */
const CATCH_UP_MS = 200;
/** A turn of the mouse wheel becomes a movement of the map within this time. */
const WHEEL_WAKES_MS = 250;

/** Marks the camera's own steps among the map's events. */
export interface FollowStep {
  following?: true;
}

/** Moves the puck, and the camera with it, frame by frame while something changes. */
export interface Follower {
  feed(feed: PuckNews): void;
  /** Without a style there is no puck. The anchor is its place in the view while the camera follows. */
  setPuck(style: PuckStyle | null, anchor: { x: number; y: number }): void;
  track(tracking: Tracking | null): void;
  /** Lets another movement go first, until the returned function is called. */
  hold(): Unsubscribe;
  /** The map is seen again: the car may have driven on meanwhile, and stand. */
  wake(): void;
  remove(): void;
}

export function createFollower(map: SteppedMap, onEnded: () => void): Follower {
  const container = map.getContainer();
  const page = container.ownerDocument.defaultView ?? window;
  // The frames of a window that was opened later count from another zero.
  const zeroMs = page.performance.timeOrigin - performance.timeOrigin;
  const puck = createPuckView(container);
  const drift = createDrift(map);
  const holds = new Set<object>();
  let anchor = { x: 0.5, y: 0.5 };
  let motion: PuckMotion | null = null;
  let tracking: Tracking | null = null;
  let follow: Follow | null = null;
  let request = 0;
  let rest: ReturnType<typeof setTimeout> | undefined;

  function wake(): void {
    if (rest === undefined) request ||= page.requestAnimationFrame(step);
  }

  function step(frameMs: number): void {
    request = 0;
    // Behind another screen nothing moves; its return wakes this up.
    const restMs = motion && !map.isCovered ? moveOn(motion, zeroMs + frameMs) : null;
    if (restMs === 0) wake();
    else if (restMs !== null) rest = setTimeout(endRest, restMs);
    else {
      drift.end();
      map.endSteps();
    }
  }

  function endRest(): void {
    clearTimeout(rest);
    rest = undefined;
    wake();
  }

  /** Answers for how long the picture will do, and null when nothing moves any more. */
  function moveOn(motion: PuckMotion, atMs: number): number | null {
    const pose = puckPose(motion, atMs);
    let restMs = isGliding(motion, atMs) ? 0 : null;
    if (tracking && holds.size === 0) restMs = followOn(tracking, motion, atMs);
    else map.endSteps();
    drawPuck(pose);
    return restMs;
  }

  function followOn(tracking: Tracking, motion: PuckMotion, atMs: number): number | null {
    const startMs = nowMs();
    const pose = puckPose(motion, atMs);
    const from = lookOf(map);
    follow ??= startFollow(tracking, from, atMs);
    const look = followLook(follow, pose, { look: from, anchor, ms: atMs });
    const wasThere = hasArrived(follow, follow.lastMs);
    follow.lastMs = atMs;
    // A standing car has news, too: its circle grows, or its course comes and goes. That draws no other map.
    if (!wasThere || !isSameLook(from, look)) map.step(() => lookAt(map, look));
    if (!hasArrived(follow, atMs)) return 0;
    if (!isGliding(motion, atMs) && !isTurning(follow, look.bearing, pose.courseDeg)) return null;
    const current = follow;
    const lookAfter = (aheadMs: number) =>
      followLook(current, poseAhead(motion, atMs, aheadMs), { look, anchor, ms: atMs + aheadMs });
    return drift.begin(look, lookAfter, nowMs() - startMs);
  }

  /** Lets something else have the map, which is then where it seems to be. */
  function settle(): void {
    if (!drift.isUnderWay) return;
    if (motion && !map.isCovered) moveOn(motion, nowMs());
    drift.end();
    endRest();
  }

  function drawPuck(pose: PuckPose): void {
    const at = map.project([pose.lon, pose.lat]);
    const look = { bearing: map.getBearing(), pitch: map.getPitch(), ground: groundAt(map, pose, at) };
    puck.draw(pose, at, look);
  }

  function hold(): Unsubscribe {
    const mark = {};
    settle();
    holds.add(mark);
    return () => {
      if (!holds.delete(mark) || holds.size > 0 || !tracking) return;
      // Behind another screen there is nothing to catch up from; its return begins anew.
      follow = map.isCovered
        ? null
        : startFollow({ ...tracking, durationMs: CATCH_UP_MS }, lookOf(map), nowMs());
      wake();
    };
  }

  // Each step of the camera would end a gesture that has only just begun.
  function holdForTouch(event: PointerEvent): void {
    const release = hold();
    const lift = (lifted: PointerEvent) => {
      if (lifted.pointerId !== event.pointerId) return;
      page.removeEventListener('pointerup', lift, true);
      page.removeEventListener('pointercancel', lift, true);
      release();
    };
    page.addEventListener('pointerup', lift, true);
    page.addEventListener('pointercancel', lift, true);
  }
  const holdForWheel = () => setTimeout(hold(), WHEEL_WAKES_MS);
  container.addEventListener('pointerdown', holdForTouch, true);
  container.addEventListener('wheel', holdForWheel, { capture: true, passive: true });

  map.on('movestart', ({ originalEvent }) => {
    if (!originalEvent || !tracking) return;
    tracking = null;
    follow = null;
    // Keys come without a touch that would have settled the map.
    drift.end();
    endRest();
    onEnded();
  });
  map.on('move', ({ following }: FollowStep) => {
    // The camera's own steps draw the puck with the place that they follow.
    if (motion && !following) drawPuck(puckPose(motion, nowMs()));
  });
  map.on('resize', () => {
    settle();
    wake();
  });

  return {
    feed(next) {
      const before = motion;
      motion = feedPuck(before, next, nowMs());
      if (motion !== before) wake();
    },
    setPuck(style, nextAnchor) {
      settle();
      puck.setStyle(style);
      if (!style) motion = null;
      if (tracking && (nextAnchor.x !== anchor.x || nextAnchor.y !== anchor.y)) follow = null;
      anchor = nextAnchor;
      wake();
    },
    track(next) {
      settle();
      tracking = next;
      follow = null;
      wake();
    },
    hold,
    wake,
    remove() {
      page.cancelAnimationFrame(request);
      clearTimeout(rest);
      container.removeEventListener('pointerdown', holdForTouch, true);
      container.removeEventListener('wheel', holdForWheel, true);
      puck.remove();
    },
  };
}

function lookOf(map: MapLibreMap): Look {
  const { lat, lng } = map.getCenter();
  const { width, height } = map.transform;
  const { left = 0, right = 0, top = 0, bottom = 0 } = map.getPadding();
  return {
    lat,
    lon: lng,
    zoom: map.getZoom(),
    pitch: map.getPitch(),
    bearing: map.getBearing(),
    anchor: { x: 0.5 + (left - right) / (2 * width), y: 0.5 + (top - bottom) / (2 * height) },
  };
}

function lookAt(map: MapLibreMap, { lat, lon, zoom, pitch, bearing, anchor }: Look): void {
  const { width, height } = map.transform;
  const right = (0.5 - anchor.x) * 2 * width;
  const down = (anchor.y - 0.5) * 2 * height;
  const step: FollowStep = { following: true };
  map.jumpTo(
    {
      center: [lon, lat],
      zoom,
      pitch,
      bearing,
      padding: {
        left: Math.max(0, -right),
        right: Math.max(0, right),
        top: Math.max(0, down),
        bottom: Math.max(0, -down),
      },
    },
    step,
  );
}
