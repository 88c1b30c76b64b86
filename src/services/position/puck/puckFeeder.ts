/*
 * Joins published positions and the estimates between them in one PuckFeed and hands the resulting
 * poses to the registered views that are active. Nothing flows until start has subscribed to the
 * source. The latest pose is kept, so that a view registered later, or one whose compass turns,
 * can be fed at once. Each registration remembers whether its view got the pose before, as a view
 * that missed some must jump instead of gliding.
 */
import { nowMs } from '../../../platform/clock';
import {
  FEED_FLAG_DOUBT,
  FEED_FLAG_HIDDEN,
  FEED_FLAG_SNAP,
  type MapViewHandle,
} from '../../../platform/map/types';
import type { Source } from '../../source';
import type { AdvanceEvent, ShownPosition } from '../shownPosition';
import { PuckFeed, type PuckPose } from './puckFeed';

export type PuckView = Pick<MapViewHandle, 'feedUserLocation'>;

export interface PuckViewOptions {
  /** Whether the view wants poses now. */
  active(): boolean;
  hidden(): boolean;
  /** The way the phone points, while the map shows that instead of the car's course. */
  compass?(): { courseDeg: number; halfDeg: number } | null;
}

export interface PuckFeederDeps {
  position: Source<ShownPosition | null> & {
    onAdvance(listener: (event: AdvanceEvent) => void): () => void;
  };
  nowMs?(): number;
}

interface Registration {
  options: PuckViewOptions;
  /** The view got the pose before: from there the puck can glide on. */
  wasFed: boolean;
}

/** Moves the puck on every map view of the app. */
export class PuckFeeder {
  private readonly feed: PuckFeed;
  private readonly views = new Map<PuckView, Registration>();
  private last: PuckPose | null = null;
  private unsubscribers: (() => void)[] = [];

  constructor(private readonly deps: PuckFeederDeps) {
    this.feed = new PuckFeed(deps.nowMs ?? nowMs);
  }

  start(): void {
    if (this.unsubscribers.length > 0) return;
    const { position } = this.deps;
    this.unsubscribers = [
      position.subscribe(() => this.send(this.feed.publish(position.getSnapshot()))),
      position.onAdvance(event => this.send(this.feed.advance(event))),
    ];
  }

  dispose(): void {
    // splice empties the list, so a second dispose does nothing and start can subscribe anew.
    for (const unsubscribe of this.unsubscribers.splice(0)) unsubscribe();
  }

  /** Call `compassTurned` whenever the compass reading changes. */
  register(view: PuckView, options: PuckViewOptions): { unregister(): void; compassTurned(): void } {
    const registration = { options, wasFed: false };
    this.views.set(view, registration);
    const again = (snap: boolean) => {
      // Registering the same view again replaces its registration; the old handle then neither
      // feeds nor removes it.
      if (this.last && this.views.get(view) === registration) {
        this.sendTo(view, registration, { ...this.last, snap });
      }
    };
    again(true);
    return {
      unregister: () => {
        if (this.views.get(view) === registration) this.views.delete(view);
      },
      // Repeats the last pose without that pose's own snap, or the puck could jump at every turn
      // of the phone.
      compassTurned: () => again(false),
    };
  }

  private send(pose: PuckPose | null): void {
    if (!pose) return;
    this.last = pose;
    // sendTo may delete a failing view during this loop, which a Map allows.
    for (const [view, registration] of this.views) this.sendTo(view, registration, pose);
  }

  private sendTo(view: PuckView, registration: Registration, pose: PuckPose): void {
    const { options, wasFed } = registration;
    if (!options.active()) {
      registration.wasFed = false;
      return;
    }
    const compass = options.compass?.();
    const flags =
      (pose.snap || !wasFed ? FEED_FLAG_SNAP : 0) |
      (pose.doubt ? FEED_FLAG_DOUBT : 0) |
      (options.hidden() ? FEED_FLAG_HIDDEN : 0);
    const { lat, lon, courseDeg, speedMps, accuracyM, leadMs } = pose;
    // With no compass, or a null reading, the car's course stays and halfDeg becomes NaN.
    const course = compass?.courseDeg ?? courseDeg;
    const halfDeg = compass?.halfDeg ?? Number.NaN;
    registration.wasFed = true;
    try {
      view.feedUserLocation(lat, lon, course, speedMps, accuracyM, leadMs, flags, halfDeg);
    } catch {
      // The view is gone without having said so.
      this.views.delete(view);
    }
  }
}
