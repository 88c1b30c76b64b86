import type { LocalFrame } from '../../geo/frame';
import type { RoadGraph } from '../graph/graphRecords';
import { ParticleFilter } from '../particleFilter';
import type { MapMatchConfig } from '../particles/mapMatchConfig';

/** A road graph that follows the navigator's frame. */
export interface NavRoadGraph extends RoadGraph {
  setFrame(frame: LocalFrame): void;
}

/** The roads and the matcher that looks for the car on them: both or none. */
export class Roads {
  graph: NavRoadGraph | null = null;
  matcher: ParticleFilter | null = null;
  /** From the first road graph on, odometry is gathered. */
  wereKnown = false;

  use(graph: NavRoadGraph, frame: LocalFrame | null, config: Partial<MapMatchConfig>): void {
    this.graph = graph;
    this.matcher = new ParticleFilter(graph, config);
    this.wereKnown = true;
    if (frame) graph.setFrame(frame);
  }

  /** There are no others yet, or the map is damaged. */
  drop(): void {
    this.graph = null;
    this.matcher = null;
  }
}
