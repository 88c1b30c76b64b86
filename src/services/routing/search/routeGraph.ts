import type { NearestPoint, RoadEdge, RoadExit, RoadNode } from '../../../nav/mapmatch/graph/graphRecords';
import { Junction } from '../../../nav/mapmatch/graph/junction';

export interface RouteEdge extends RoadEdge {
  readonly lengthM: number;
  /** 0 for none. */
  readonly maxspeedKph: number;
  readonly lonLat: ArrayLike<number>;
}

export interface RouteNode extends RoadNode {
  readonly lat: number;
  readonly lon: number;
}

/** What a road graph must answer to be searched. */
export interface RouteGraph {
  edgesNear(e: number, n: number, radiusM: number): NearestPoint<RouteEdge>[];
  edge(id: number): RouteEdge;
  node(id: number): RouteNode;
  exits(edge: number, dir: number): RoadExit[];
  /** Answers the other three at once. The search runs without it, at a third of the speed. */
  junctionAhead?(edge: number, dir: number): Junction;
  readonly stats?: { readonly tileLoads?: number };
}

/** The junction ahead of a traveller; the record holds until the next question. */
export type LookAhead = (edge: number, dir: number) => Junction;

export function lookAheadOn(graph: RouteGraph): LookAhead {
  if (graph.junctionAhead) return (edge, dir) => graph.junctionAhead!(edge, dir);
  const junction = new Junction();
  return (edge, dir) => {
    const { from, to } = graph.edge(edge);
    const node = graph.node(dir === 1 ? to : from);
    const exits = graph.exits(edge, dir);
    junction.lat = node.lat;
    junction.lon = node.lon;
    junction.flags = node.flags;
    const ways = junction.resize(exits.length);
    exits.forEach((exit, i) => {
      const { cls, flags, maxspeedKph, lengthM, ...road } = graph.edge(exit.edge);
      const { lat, lon } = graph.node(exit.dir === 1 ? road.to : road.from);
      Object.assign(ways[i], exit, { cls, flags, maxspeedKph, lengthM, lat, lon });
    });
    return junction;
  };
}
