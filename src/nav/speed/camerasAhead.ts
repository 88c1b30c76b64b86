import { angleBetween } from '../geo/angle';
import type { LocalFrame } from '../geo/frame';
import { EdgeFlag } from '../mapmatch/graph/graphFormat';
import type { TiledRoadGraph } from '../mapmatch/graph/roadGraph';
import { type NextEdges, type RoadStart, type RoadsAhead, roadAhead } from './roadAhead';
import type { SpeedCamera } from './speedAhead';

/** A camera on a road that it watches. */
export interface CameraOnRoad {
  camera: SpeedCamera;
  edge: number;
  alongM: number;
  /** The direction of travel that it watches; 0 for both. */
  dir: number;
}

/** Cameras stand beside the road, and are drawn beside it by hand. */
const BESIDE_ROAD_M = 30;
const FACES_WITHIN_RAD = Math.PI / 4;
/** At a junction a camera belongs to every road that is about as near as the nearest. */
const AS_NEAR_M = 5;

export function camerasOnRoads(
  graph: Pick<TiledRoadGraph, 'edgesNear'>,
  frame: LocalFrame,
  cameras: readonly SpeedCamera[],
): CameraOnRoad[] {
  return cameras.flatMap(camera => {
    const [e, n] = frame.toEnu(camera);
    const watched = graph
      .edgesNear(e, n, BESIDE_ROAD_M)
      .filter(({ edge }) => !(edge.flags & EdgeFlag.minorService))
      .map(point => ({ point, dir: watchedDirection(camera, point.headingRad) }))
      .filter(({ dir }) => dir !== undefined);
    return watched
      .filter(({ point }) => point.distanceM <= watched[0].point.distanceM + AS_NEAR_M)
      .map(({ point: { edge, alongM }, dir }) => {
        // Measured in the frame, a road may come out longer than its own length and its end out of reach.
        return { camera, edge: edge.id, alongM: Math.min(alongM, edge.lengthM), dir: dir! };
      });
  });
}

/** Undefined: the camera watches another road. */
function watchedDirection({ bearingRad }: SpeedCamera, roadRad: number): number | undefined {
  if (bearingRad === undefined) return 0;
  if (angleBetween(bearingRad, roadRad) <= FACES_WITHIN_RAD) return 1;
  return angleBetween(bearingRad, roadRad + Math.PI) <= FACES_WITHIN_RAD ? -1 : undefined;
}

export interface FoundCamera {
  camera: SpeedCamera;
  /** The road it was found on. */
  edge: number;
  /** Along the road. */
  distanceM: number;
  /** How much of the car has it ahead. */
  share: number;
}

/** The cameras ahead on the roads that the car may take, nearest first. */
export function camerasAhead(
  graph: RoadsAhead,
  starts: readonly RoadStart[],
  camerasByEdge: ReadonlyMap<number, readonly CameraOnRoad[]>,
  maxM: number,
  next?: NextEdges,
): FoundCamera[] {
  const found = new Map<number, FoundCamera>();
  // The heaviest start has the say about a camera's distance, so it comes first.
  for (const start of starts.toSorted((a, b) => b.weight - a.weight)) {
    for (const seen of camerasFrom(graph, start, camerasByEdge, maxM, next)) {
      const known = found.get(seen.camera.id);
      if (known) known.share += seen.share;
      else found.set(seen.camera.id, seen);
    }
  }
  return [...found.values()].sort((a, b) => a.distanceM - b.distanceM);
}

function camerasFrom(
  graph: RoadsAhead,
  start: RoadStart,
  camerasByEdge: ReadonlyMap<number, readonly CameraOnRoad[]>,
  maxM: number,
  next?: NextEdges,
): Iterable<FoundCamera> {
  const nearest = new Map<number, FoundCamera>();
  for (const { edge, dir, fromM, toM, startM } of roadAhead(graph, start, maxM, next)) {
    for (const on of camerasByEdge.get(edge) ?? []) {
      const intoM = (on.alongM - fromM) * dir;
      const beforeEndM = (toM - on.alongM) * dir;
      const distanceM = startM + intoM;
      if ((on.dir !== 0 && on.dir !== dir) || intoM < 0 || beforeEndM < 0 || distanceM > maxM) continue;
      const known = nearest.get(on.camera.id);
      if (known && known.distanceM <= distanceM) continue;
      nearest.set(on.camera.id, { camera: on.camera, edge, distanceM, share: start.weight });
    }
  }
  return nearest.values();
}
