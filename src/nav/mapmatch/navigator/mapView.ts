import { rad } from '../../geo/angle';
import type { LocalFrame } from '../../geo/frame';
import type { ParticleFilter } from '../particleFilter';
import type { FilterOutput, PlacedCluster } from '../particles/filterOutput';
import type { MapMatchCluster, MapMatchOutput } from '../particles/output';

const ROAD_SEARCH = { radiusM: 80, toleranceRad: rad(60) };
/** The dot stays on its road while that lies no more than this farther than the nearest one. */
const SNAP_SLACK_M = 20;

/** The map matcher's output in degrees, made anew only when the matcher says something new. */
export class MapView {
  private last: { output: FilterOutput; frame: LocalFrame; view: MapMatchOutput } | null = null;
  /** The road on which the heaviest cluster was last drawn. */
  private snapEdge: number | null = null;

  /** Null while the matcher holds no particles. */
  read(matcher: ParticleFilter, frame: LocalFrame): MapMatchOutput | null {
    if (!matcher.isActive) return null;
    const output = matcher.output();
    if (this.last?.output !== output || this.last.frame !== frame) {
      this.last = { output, frame, view: this.inDegrees(matcher, output, frame) };
    }
    return this.last.view;
  }

  private inDegrees(matcher: ParticleFilter, output: FilterOutput, frame: LocalFrame): MapMatchOutput {
    return {
      state: output.state,
      particles: output.particles,
      updateMs: output.updateMs,
      clusters: output.clusters.map((cluster, i) => {
        const view = clusterInDegrees(cluster, frame);
        const road = cluster.edge === null ? this.roadNear(matcher, cluster) : null;
        if (!road) return view;
        if (i === 0) this.snapEdge = road.edge;
        const { lat, lon } = frame.toCoordinate(road.e, road.n);
        return { ...view, road: { lat, lon, headingRad: road.headingRad } };
      }),
      roads: matcher.roadWeights(),
    };
  }

  /** A cluster off the roads is drawn on the road that it most likely follows; the others lie on theirs already. */
  private roadNear(matcher: ParticleFilter, { e, n, headingRad }: PlacedCluster) {
    const prefer = this.snapEdge === null ? null : { edge: this.snapEdge, slackM: SNAP_SLACK_M };
    return matcher.nearestRoad({ e, n, headingRad, ...ROAD_SEARCH }, prefer);
  }
}

function clusterInDegrees(cluster: PlacedCluster, frame: LocalFrame): MapMatchCluster {
  const { lat, lon } = frame.toCoordinate(cluster.e, cluster.n);
  const { weight, headingRad, headingSpreadRad, spreadM, reachM, covariance, edge, particles } = cluster;
  return { weight, lat, lon, headingRad, headingSpreadRad, spreadM, reachM, covariance, edge, particles };
}
