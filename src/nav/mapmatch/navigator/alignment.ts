import { hypot } from '../../geo/portableMath';
import { type AlignPoint, type AlignResult, alignHeading } from '../align';
import type { NavConfig } from './navConfig';

/** The fixes along the relative track, until they tell how it lies on the map. */
export class Alignment {
  private points: AlignPoint[] = [];

  constructor(private readonly config: Pick<NavConfig, 'align' | 'alignWindowUs' | 'alignMinSpacingM'>) {}

  /** The track broke off, or nobody needs a heading any more. */
  restart(): void {
    if (this.points.length > 0) this.points = [];
  }

  /** Keeps the better one of two fixes taken close together. */
  note(point: AlignPoint): void {
    const { alignWindowUs, alignMinSpacingM } = this.config;
    const points = this.points.filter(p => point.tUs - p.tUs <= alignWindowUs);
    const last = points.at(-1);
    const spaced = !last || hypot(point.relE - last.relE, point.relN - last.relN) >= alignMinSpacingM;
    if (spaced) points.push(point);
    else if (point.sigma < last.sigma) points[points.length - 1] = point;
    this.points = points;
  }

  /** How the track lies on the map, and how sure the car's place on it is; null while the fixes don't tell. */
  find(car: { e: number; n: number }): (AlignResult & { posSigma: number }) | null {
    const { points } = this;
    const found = alignHeading(points, this.config.align);
    if (!found) return null;
    // The heading's error swings the car about the middle of the points.
    const meanE = points.reduce((sum, p) => sum + p.relE, 0) / points.length;
    const meanN = points.reduce((sum, p) => sum + p.relN, 0) / points.length;
    const leverM = hypot(car.e - meanE, car.n - meanN);
    const meanSigma = 1 / Math.sqrt(points.reduce((sum, p) => sum + 1 / (p.sigma * p.sigma), 0));
    return { ...found, posSigma: hypot(meanSigma, leverM * found.thetaSigma) };
  }
}
