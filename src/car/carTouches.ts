import type { CarMapGesture } from '../platform/modules/carScreen';

/** A finger or the mouse on the car's map: points from its top left corner, and any one clock's time. */
export interface Touch {
  id: number;
  x: number;
  y: number;
  atMs: number;
}

/** A finger that stays within this many points has tapped. */
const TAP_PT = 8;
/** A map is flung by how the finger moved last, within this time. */
const FLUNG_WITHIN_MS = 100;
/** A slower finger lets go of the map without flinging it. Points per second. */
const FLUNG_FROM = 200;

/** Tells of touches as cars do: what the fingers mean, not where they are. */
export class CarTouches {
  private readonly fingers = new Map<number, Touch>();
  private first: Touch | null = null;
  private isTap = false;
  /** The last steps of a single finger. */
  private trail: Touch[] = [];

  constructor(private readonly tell: (gesture: CarMapGesture) => void) {}

  down(touch: Touch): void {
    this.isTap = this.fingers.size === 0;
    this.first = touch;
    this.trail = [touch];
    this.fingers.set(touch.id, touch);
  }

  move(touch: Touch): void {
    const before = this.fingers.get(touch.id);
    if (!before) return;
    const other = [...this.fingers.values()].find(({ id }) => id !== touch.id);
    if (other) {
      this.isTap = false;
      const factor = distance(touch, other) / distance(before, other);
      if (Number.isFinite(factor) && factor > 0)
        this.tell({ kind: 'scale', factor, x: (touch.x + other.x) / 2, y: (touch.y + other.y) / 2 });
    } else {
      if (this.isTap && distance(touch, this.first!) < TAP_PT) return;
      this.isTap = false;
      this.trail = [...this.trail.filter(({ atMs }) => touch.atMs - atMs < FLUNG_WITHIN_MS), touch];
      this.tell({ kind: 'scroll', dx: before.x - touch.x, dy: before.y - touch.y });
    }
    this.fingers.set(touch.id, touch);
  }

  up({ id, x, y, atMs }: Touch): void {
    if (!this.fingers.delete(id)) return;
    if (this.isTap) {
      this.tell({ kind: 'click', x, y });
    } else if (this.fingers.size === 0) {
      const recent = this.trail.filter(step => atMs - step.atMs < FLUNG_WITHIN_MS);
      const [from, to] = [recent[0], recent.at(-1)];
      const seconds = from && to ? (to.atMs - from.atMs) / 1000 : 0;
      if (seconds > 0 && distance(from, to!) / seconds >= FLUNG_FROM)
        this.tell({ kind: 'fling', vx: (to!.x - from.x) / seconds, vy: (to!.y - from.y) / seconds });
    }
    // A finger that stays after a pinch goes on from where it is, and flings nothing.
    this.trail = [];
    this.isTap = false;
  }

  /** The system took the touch away, or the finger left the screen. */
  cancel({ id }: Pick<Touch, 'id'>): void {
    this.fingers.delete(id);
    this.isTap = false;
    this.trail = [];
  }
}

function distance(a: Touch, b: Touch): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}
