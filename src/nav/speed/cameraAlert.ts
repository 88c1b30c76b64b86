import type { LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import { clamp } from '../geo/portableMath';
import { elapsedMs } from './elapsed';
import type { CameraAhead, SpeedCamera } from './speedAhead';

/** A camera ahead of the car. */
export interface Sighting {
  camera: SpeedCamera;
  /** Along the road. */
  distanceM: number;
  /** How much of the car has it ahead, 0 to 1. */
  share: number;
  limitKph?: number;
}

/** A camera that the driver is no longer warned about. */
export interface EndedCamera {
  id: number;
  passed: boolean;
  distanceM: number;
}

const LEAST_SHARE = 0.4;
/** A camera must stay the nearest this long, so that none flashes up from a side road. */
const CONFIRM_MS = 1000;
const UNSEEN_MS = 3000;
/** A camera that vanishes this near was passed. */
const PASSED_M = 60;
const MOVING_MPS = 1;
/** How long to trust the last look while the car's road is unknown. */
const BLIND_MS = 60_000;
/** A lost camera that shows up again within this time is the same warning. */
const LOST_MS = 60_000;
/** A camera behind the car may still lie ahead of a place where the car might be. */
const IGNORE_PASSED_MS = 120_000;
const NEARER_BY_M = 50;
/** Farther away than the road says by this much: the car took another road. */
const DETOUR_M = 250;

const WARN_S = 30;

/** Half a minute ahead, within reason. */
export function warnDistanceM(speedMps = 0): number {
  return clamp(speedMps * WARN_S, 250, 900);
}

interface ShownCamera {
  camera: SpeedCamera;
  distanceM: number;
  fromM: number;
  limitKph?: number;
  seenMs: number;
  updatedMs: number;
}

/** Decides which camera the driver is warned about, and stays with it until it is passed or gone. */
export class CameraAlert {
  /** The camera that ended with the last update. */
  ended: EndedCamera | null = null;
  private shown: ShownCamera | null = null;
  private pending: { id: number; sinceMs: number } | null = null;
  private blindSinceMs: number | null = null;
  private readonly passed = new Map<number, { atMs: number }>();
  private readonly lost = new Map<number, { atMs: number; fromM: number }>();

  /** `sightings`: nearest first. `looked`: the car's road is known, so what is not among them is not ahead. */
  update(
    sightings: readonly Sighting[],
    speedMps: number | undefined,
    nowMs: number,
    looked: boolean,
    position: LatLon,
  ): CameraAhead | null {
    this.ended = null;
    forget(this.passed, IGNORE_PASSED_MS, nowMs);
    forget(this.lost, LOST_MS, nowMs);
    this.blindSinceMs = looked ? null : (this.blindSinceMs ?? nowMs);

    const valid = sightings.filter(
      ({ share, camera }) => share >= LEAST_SHARE && !this.passed.has(camera.id),
    );
    this.follow(valid, speedMps, nowMs);
    if (this.shown && haversineM(position, this.shown.camera) > this.shown.distanceM + DETOUR_M) {
      this.end(nowMs);
    }
    this.consider(
      valid.find(({ distanceM }) => distanceM <= warnDistanceM(speedMps)),
      nowMs,
    );
    return this.shown && published(this.shown);
  }

  reset(): void {
    this.ended = null;
    this.shown = null;
    this.pending = null;
    this.blindSinceMs = null;
    this.passed.clear();
    this.lost.clear();
  }

  /** Brings the shown camera up to date, or ends it. */
  private follow(valid: readonly Sighting[], speedMps: number | undefined, nowMs: number): void {
    const { shown } = this;
    if (!shown) return;
    const sighting = valid.find(({ camera }) => camera.id === shown.camera.id);
    const sinceUpdateS = Math.max(0, nowMs - shown.updatedMs) / 1000;
    shown.updatedMs = nowMs;
    if (sighting) {
      shown.distanceM = sighting.distanceM;
      shown.limitKph = sighting.limitKph ?? shown.limitKph;
      shown.seenMs = nowMs;
      return;
    }
    shown.distanceM = Math.max(0, shown.distanceM - (speedMps ?? 0) * sinceUpdateS);
    if (this.blindSinceMs !== null) {
      if (elapsedMs(this.blindSinceMs, nowMs) > BLIND_MS) this.end(nowMs);
    } else if (speedMps !== undefined && speedMps < MOVING_MPS) {
      shown.seenMs = nowMs;
    } else if (shown.distanceM <= PASSED_M || elapsedMs(shown.seenMs, nowMs) > UNSEEN_MS) {
      this.end(nowMs);
    }
  }

  private end(nowMs: number): void {
    const { camera, distanceM, fromM } = this.shown!;
    const passed = distanceM <= PASSED_M && this.blindSinceMs === null;
    if (passed) this.passed.set(camera.id, { atMs: nowMs });
    else this.lost.set(camera.id, { atMs: nowMs, fromM });
    this.ended = { id: camera.id, passed, distanceM: Math.round(distanceM) };
    this.shown = null;
  }

  /** Shows the nearest camera once it has stayed the nearest, or at once when it was lost just now. */
  private consider(nearest: Sighting | undefined, nowMs: number): void {
    const { shown } = this;
    const isNews =
      nearest &&
      (!shown ||
        (nearest.camera.id !== shown.camera.id && nearest.distanceM < shown.distanceM - NEARER_BY_M));
    if (!isNews) {
      this.pending = null;
      return;
    }
    const { id } = nearest.camera;
    const lost = this.lost.get(id);
    if (lost) this.show(nearest, lost.fromM, nowMs);
    else if (this.pending?.id !== id) this.pending = { id, sinceMs: nowMs };
    else if (elapsedMs(this.pending.sinceMs, nowMs) >= CONFIRM_MS) this.show(nearest, 0, nowMs);
  }

  private show({ camera, distanceM, limitKph }: Sighting, earlierFromM: number, nowMs: number): void {
    const fromM = Math.max(earlierFromM, distanceM, 1);
    this.shown = { camera, distanceM, fromM, limitKph, seenMs: nowMs, updatedMs: nowMs };
    this.pending = null;
    this.lost.delete(camera.id);
  }
}

function forget(memory: Map<number, { atMs: number }>, afterMs: number, nowMs: number): void {
  for (const [id, { atMs }] of memory) if (elapsedMs(atMs, nowMs) > afterMs) memory.delete(id);
}

function published({ camera, distanceM, fromM, limitKph }: ShownCamera): CameraAhead {
  const { id, lat, lon, listed } = camera;
  return { id, lat, lon, distanceM, fromM, ...(limitKph !== undefined && { limitKph }), listed };
}
