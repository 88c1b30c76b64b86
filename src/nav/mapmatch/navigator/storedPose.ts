import type { NavFix } from '../inputs';
import type { NavConfig } from './navConfig';

/** The stored pose from which the filter started, until a fix or the driver confirms it. */
export class StoredPose {
  /** The latest coarse fix that put the car elsewhere. */
  doubtedBy: { fix: NavFix; sigma: number } | null = null;
  /** The car was on a drive, and has driven on since. */
  wasUnderWay = false;
  /** The odometer where the car started from the pose; null when nothing waits to be confirmed. */
  private fromM: number | null = null;
  private coarseRefused = 0;

  constructor(
    private readonly config: Pick<
      NavConfig,
      'poseRejectCoarse' | 'poseConfirmDistanceM' | 'poseConfirmAccuracyM'
    >,
  ) {}

  get isUnconfirmed(): boolean {
    return this.fromM !== null;
  }

  /** Whether the car has driven less than `withinM` from a pose that nothing has confirmed yet. */
  isNear(odometerM: number, withinM: number): boolean {
    return this.fromM !== null && odometerM - this.fromM < withinM;
  }

  started(odometerM: number, speedMps = 0): void {
    this.settle();
    this.wasUnderWay = speedMps > 0;
    this.fromM = odometerM;
  }

  /** The pose was confirmed or given up, so nobody asks about it any more. */
  settle(): void {
    this.fromM = null;
    this.coarseRefused = 0;
    this.doubtedBy = null;
  }

  /** The filter took the fix. */
  accepted({ hAccM }: NavFix, odometerM: number): 'confirmed' | undefined {
    const { poseConfirmAccuracyM, poseConfirmDistanceM } = this.config;
    this.coarseRefused = 0;
    if (hAccM > poseConfirmAccuracyM || this.isNear(odometerM, poseConfirmDistanceM)) return undefined;
    this.settle();
    return 'confirmed';
  }

  /** One refused satellite fix disproves the pose; coarse fixes must insist. */
  refused(fix: NavFix, sigma: number, sat: boolean): 'doubted' | 'rejected' {
    if (sat) return 'rejected';
    this.coarseRefused += 1;
    if (this.coarseRefused >= this.config.poseRejectCoarse) return 'rejected';
    this.doubtedBy = { fix, sigma };
    return 'doubted';
  }
}
