import type { LocalFrame } from '../../geo/frame';
import type { TiledRoadGraph } from './roadGraph';

/** An open road graph that belongs to whoever opened it. */
export interface OpenRoads {
  /** Names one release of one region's graph. */
  key: string;
  graph: TiledRoadGraph;
  /** Ends the graph's access to its file. */
  close(): void;
}

/** The roads around the car, with the frame in which the graph gives them. */
export interface RoadsNear extends OpenRoads {
  frame: LocalFrame;
}
