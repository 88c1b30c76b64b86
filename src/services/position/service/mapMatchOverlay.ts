import type { MapMatchCluster } from '../../../nav/mapmatch/particles/output';
import type { ShownPosition } from '../shownPosition';
import type { PositionState } from './state';

const MOST_PARTICLES = 200;

export interface MapMatchOverlay {
  /** Latitude, longitude, weight relative to the heaviest one, and 1 when off the roads. */
  particles: [lat: number, lon: number, weight: number, offRoad: 0 | 1][];
  clusters: MapMatchCluster[];
}

/** What the map matcher thinks, to be drawn on the map. Made once for each published position. */
export class OverlaySource {
  private made: { position: ShownPosition | null; overlay: MapMatchOverlay | null } | null = null;

  get({ shown, host }: PositionState): MapMatchOverlay | null {
    const { position, estimate } = shown;
    if (this.made?.position === position) return this.made.overlay;
    const clusters = host.nav && estimate?.mapMatch?.clusters;
    const particles = clusters ? host.nav!.mapMatchParticles(MOST_PARTICLES) : [];
    const heaviest = particles[0]?.[2] ?? 0;
    const overlay = clusters && {
      clusters,
      particles: particles.map(([lat, lon, weight, offRoad]): MapMatchOverlay['particles'][0] => [
        lat,
        lon,
        heaviest > 0 ? weight / heaviest : 0,
        offRoad,
      ]),
    };
    this.made = { position, overlay: overlay ?? null };
    return this.made.overlay;
  }
}
