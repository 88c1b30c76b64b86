import { rad } from '../geo/angle';
import { atan2, cos, hypot, sin } from '../geo/portableMath';

/** A fix beside the place on the relative track where it was taken. */
export interface AlignPoint {
  tUs: number;
  relE: number;
  relN: number;
  worldE: number;
  worldN: number;
  sigma: number;
}

export const DEFAULT_ALIGN_CONFIG = {
  minPoints: 3,
  /** Over less road the fixes' own errors decide the heading. */
  minSpreadM: 150,
  maxThetaSigma: rad(10),
  outlierSigmas: 3,
};

export type AlignConfig = typeof DEFAULT_ALIGN_CONFIG;

/** The rotation and shift that lay the relative track onto the map. */
export interface AlignResult {
  /** Counter-clockwise, so a heading on the map is the relative heading minus theta. */
  theta: number;
  thetaSigma: number;
  tE: number;
  tN: number;
  /** Points left after outliers went. */
  used: number;
  spreadM: number;
}

/** Finds the heading of a track of unknown rotation from the fixes taken along it; null while they don't tell. */
export function alignHeading(
  points: readonly AlignPoint[],
  config: Partial<AlignConfig> = {},
): AlignResult | null {
  const { minPoints, minSpreadM, maxThetaSigma, outlierSigmas } = { ...DEFAULT_ALIGN_CONFIG, ...config };
  if (points.length < minPoints) return null;
  let kept = points;
  let result = leastSquares(kept);
  while (kept.length > minPoints && result.worstResidual > outlierSigmas) {
    const worst = result.worst;
    kept = kept.filter((_, i) => i !== worst);
    result = leastSquares(kept);
  }
  const { theta, thetaSigma, tE, tN } = result;
  const spreadM = spread(kept);
  if (spreadM < minSpreadM || thetaSigma > maxThetaSigma) return null;
  return { theta, thetaSigma, tE, tN, used: kept.length, spreadM };
}

function leastSquares(points: readonly AlignPoint[]) {
  const centre = weightedCentre(points);
  let cross = 0;
  let dot = 0;
  let inertia = 0;
  for (const p of points) {
    const weight = 1 / (p.sigma * p.sigma);
    const dx = p.relE - centre.relE;
    const dy = p.relN - centre.relN;
    const dX = p.worldE - centre.worldE;
    const dY = p.worldN - centre.worldN;
    cross += weight * (dx * dY - dy * dX);
    dot += weight * (dx * dX + dy * dY);
    inertia += weight * (dx * dx + dy * dy);
  }
  const theta = atan2(cross, dot);
  const c = cos(theta);
  const s = sin(theta);
  const tE = centre.worldE - (c * centre.relE - s * centre.relN);
  const tN = centre.worldN - (s * centre.relE + c * centre.relN);

  let worst = 0;
  let worstResidual = 0;
  let squares = 0;
  points.forEach((p, i) => {
    const missE = c * p.relE - s * p.relN + tE - p.worldE;
    const missN = s * p.relE + c * p.relN + tN - p.worldN;
    const residual = hypot(missE, missN) / p.sigma;
    squares += residual * residual;
    if (residual > worstResidual) {
      worst = i;
      worstResidual = residual;
    }
  });
  // Fixes that scatter more than they claim make the heading as much less certain.
  const varianceFactor = Math.max(1, squares / Math.max(1, 2 * points.length - 3));
  return { theta, thetaSigma: Math.sqrt(varianceFactor / inertia), tE, tN, worst, worstResidual };
}

function weightedCentre(points: readonly AlignPoint[]) {
  const centre = { relE: 0, relN: 0, worldE: 0, worldN: 0 };
  let total = 0;
  for (const p of points) {
    const weight = 1 / (p.sigma * p.sigma);
    total += weight;
    centre.relE += weight * p.relE;
    centre.relN += weight * p.relN;
    centre.worldE += weight * p.worldE;
    centre.worldN += weight * p.worldN;
  }
  centre.relE /= total;
  centre.relN /= total;
  centre.worldE /= total;
  centre.worldN /= total;
  return centre;
}

/** Largest distance between two points along the relative track. */
function spread(points: readonly AlignPoint[]): number {
  let largest = 0;
  for (let i = 0; i < points.length; i++) {
    for (let j = 0; j < i; j++) {
      largest = Math.max(largest, hypot(points[i].relE - points[j].relE, points[i].relN - points[j].relN));
    }
  }
  return largest;
}
