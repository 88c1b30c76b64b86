import { wrapAngle } from '../../geo/angle';
import { cos, sin } from '../../geo/portableMath';
import { DrEkf } from '../ekf';
import { freshSpeed, type NavState } from './navState';
import type { Pose } from './relativeTrack';

const SPEED_SIGMA_MPS = 0.5;

/** Lays the relative track onto the frame: turned counter-clockwise by theta, then shifted. */
export interface Placement {
  theta: number;
  tE: number;
  tN: number;
}

/** The placement that brings a pose of the relative track onto the same pose in the frame. */
export function placementAt(rel: Pose, world: Pose): Placement {
  const theta = wrapAngle(rel.psi - world.psi);
  const [e, n] = rotate(theta, rel.e, rel.n);
  return { theta, tE: world.e - e, tN: world.n - n };
}

function rotate(theta: number, e: number, n: number): [number, number] {
  return [cos(theta) * e - sin(theta) * n, sin(theta) * e + cos(theta) * n];
}

/** A filter where the relative track has come to. `speedMps` is for a car that says nothing of its speed. */
export function filterAt(
  s: NavState,
  { theta, tE, tN }: Placement,
  { posSigma, psiSigma, speedMps = 0 }: { posSigma: number; psiSigma: number; speedMps?: number },
): DrEkf {
  const [e, n] = rotate(theta, s.track.e, s.track.n);
  const reading = s.lastTUs === null ? null : freshSpeed(s, s.lastTUs);
  const ekf = new DrEkf(
    {
      east: e + tE,
      north: n + tN,
      psi: wrapAngle(s.track.psi - theta),
      speed: reading?.speedMps ?? speedMps,
      posSigma,
      psiSigma,
      speedSigma: SPEED_SIGMA_MPS,
      params: { bw: s.track.bias, ...s.speedScale },
    },
    s.config.ekf,
  );
  if (reading) ekf.speedWasRead();
  return ekf;
}
