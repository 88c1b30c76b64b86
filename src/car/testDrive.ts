import { type DrivePoint, RouteDrive } from '../devtools/drive/routeDrive';
import type { Unsubscribe } from '../platform/emitter';
import type { RoutePlan } from '../services/routing/routePlan';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import type { Source } from '../services/source';

export const TEST_DRIVE_STEP_MS = 250;
/** The app may have been held back for longer: the car doesn't leap. */
const LONGEST_STEP_S = 5;

export interface TestDriveDeps {
  routes: Source<RouteSnapshot | null>;
  /** Shows the point as the app's position; null gives back the real one. */
  show(point: DrivePoint | null): void;
  every(ms: number, run: () => void): Unsubscribe;
  /** The wall clock. */
  nowMs(): number;
  note(text: string): void;
}

/** Drives a car that isn't there along each route, to try a car's screen in a car that stands. */
export class TestDrive {
  private unsubscribe: Unsubscribe | null = null;
  private stopSteps: Unsubscribe | null = null;
  /** Kept after its end, so that no drive begins on it twice. */
  private plan: RoutePlan | null = null;
  private drive: RouteDrive | null = null;
  private dot: DrivePoint | null = null;
  private lastMs = 0;

  constructor(private readonly deps: TestDriveDeps) {}

  get on(): boolean {
    return this.unsubscribe !== null;
  }

  start(): void {
    if (this.on) return;
    this.deps.note('test drive on: each route is driven along');
    this.unsubscribe = this.deps.routes.subscribe(this.follow);
    this.follow();
  }

  stop(): void {
    if (!this.on) return;
    this.unsubscribe?.();
    this.unsubscribe = null;
    this.halt();
    this.plan = null;
    this.dot = null;
    this.deps.show(null);
    this.deps.note('test drive off');
  }

  private readonly follow = (): void => {
    const route = this.deps.routes.getSnapshot();
    const plan = (route?.status === 'active' && route.plan) || null;
    if (plan === this.plan) return;
    this.plan = plan;
    if (plan) {
      this.begin(plan);
    } else {
      this.halt();
      if (this.dot) this.publish({ ...this.dot, speedMps: 0 });
    }
  };

  private begin({ coordinates }: RoutePlan): void {
    const { dot, deps } = this;
    const drive = new RouteDrive(coordinates, dot ?? undefined, dot?.speedMps);
    const from = dot ? ', from where it was' : '';
    deps.note(`test drive: along ${Math.round(drive.lengthM)} m of route${from}`);
    this.drive = drive;
    this.lastMs = deps.nowMs();
    this.stopSteps ??= deps.every(TEST_DRIVE_STEP_MS, this.step);
    this.publish(drive.point());
  }

  private readonly step = (): void => {
    const { drive } = this;
    if (!drive) return;
    const nowMs = this.deps.nowMs();
    const passedS = (nowMs - this.lastMs) / 1000;
    this.lastMs = nowMs;
    const point = drive.step(Math.min(LONGEST_STEP_S, Math.max(0, passedS)));
    this.publish(point);
    // The new position may have brought a new plan, whose drive has only begun.
    if (!point.arrived || this.drive !== drive) return;
    this.deps.note("test drive: at the route's end");
    this.halt();
  };

  private publish(dot: DrivePoint): void {
    this.dot = dot;
    this.deps.show(dot);
  }

  private halt(): void {
    this.stopSteps?.();
    this.stopSteps = null;
    this.drive = null;
  }
}
