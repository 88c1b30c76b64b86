import type { RoadsNear } from '../mapmatch/graph/openRoads';
import { CameraAlert, type Sighting } from './cameraAlert';
import type { CameraIndex } from './cameras/cameraIndex';
import { type CameraOnRoad, camerasAhead, camerasOnRoads } from './camerasAhead';
import { edgeLimit } from './edgeLimit';
import { type NextEdges, type RouteAhead, routeNext, startsFrom, type WeightedRoad } from './roadAhead';
import { type DotOnRoads, roadsUnder } from './roadCandidates';
import type { CameraAhead, RoadWeights, SpeedCamera } from './speedAhead';
import { edgeOf, type SourceDeps } from './speedLimitSource';

/** How far along the roads to look for cameras. */
export const LOOK_AHEAD_M = 1000;
/** No road is shorter than the straight line, but the dot may be off by a little. */
const SEARCH_RADIUS_M = LOOK_AHEAD_M + 100;

/** The cameras of one release of the installed maps. */
export interface InstalledCameras {
  key: string;
  index: CameraIndex;
}

export interface CameraSourceDeps extends SourceDeps {
  cameras(): InstalledCameras | null;
}

interface Look {
  sightings: Sighting[];
  /** The car's road is known, or there is nothing to look for. */
  looked: boolean;
}

const NOTHING_AHEAD: Look = { sightings: [], looked: true };
const BLIND: Look = { sightings: [], looked: false };

/** Finds the speed camera to warn about at each position of the dot. */
export class CameraSource {
  private readonly alert = new CameraAlert();
  private route: { key: string; next: NextEdges } | null = null;
  /** The roads that each camera watches, by camera id, for one graph and one release of the cameras. */
  private onRoads = new Map<number, CameraOnRoad[]>();
  private onRoadsKey = '';
  private shownId: number | null = null;

  constructor(private readonly deps: CameraSourceDeps) {}

  setRoute(route: RouteAhead | null): void {
    this.route = route && { key: route.key, next: routeNext(route.legs) };
  }

  /** `weights`: where the map matcher sees the car, while it runs. */
  at(position: DotOnRoads, nowMs: number, weights?: RoadWeights | null): CameraAhead | null {
    const { sightings, looked } = this.look(position, weights);
    const camera = this.alert.update(sightings, position.speedMps, nowMs, looked, position);
    this.tell(camera);
    return camera;
  }

  reset(): void {
    this.alert.reset();
    this.onRoads.clear();
    this.shownId = null;
  }

  private look(position: DotOnRoads, weights?: RoadWeights | null): Look {
    const cameras = this.deps.cameras();
    const roads = cameras && this.deps.reader.near(position);
    if (!roads) return NOTHING_AHEAD;
    const key = `${roads.key} ${cameras.key}`;
    if (key !== this.onRoadsKey) this.onRoads.clear();
    this.onRoadsKey = key;
    const near = cameras.index.near(position, SEARCH_RADIUS_M);
    if (near.length === 0) return NOTHING_AHEAD;
    try {
      return this.lookAlong(roads, near, weightsAt(roads, position, weights));
    } catch {
      return BLIND; // a damaged file must not keep the dot from moving
    }
  }

  private lookAlong(
    roads: RoadsNear,
    cameras: readonly SpeedCamera[],
    weights: readonly WeightedRoad[],
  ): Look {
    const starts = startsFrom(weights);
    if (starts.length === 0) return BLIND;
    const next = this.route?.key === roads.key ? this.route.next : undefined;
    const found = camerasAhead(roads.graph, starts, this.byEdge(roads, cameras), LOOK_AHEAD_M, next);
    const sightings = found.map(({ camera, edge: id, distanceM, share }) => {
      const edge = camera.limitKph === undefined ? edgeOf(roads, id) : null;
      const limitKph = camera.limitKph ?? (edge && edgeLimit(edge)?.kph) ?? undefined;
      return { camera, distanceM, share, limitKph };
    });
    return { sightings, looked: true };
  }

  private byEdge(
    { graph, frame }: RoadsNear,
    cameras: readonly SpeedCamera[],
  ): ReadonlyMap<number, readonly CameraOnRoad[]> {
    const byEdge = new Map<number, CameraOnRoad[]>();
    for (const camera of cameras) {
      let watched = this.onRoads.get(camera.id);
      if (!watched) {
        watched = camerasOnRoads(graph, frame, [camera]);
        this.onRoads.set(camera.id, watched);
      }
      for (const on of watched) {
        const others = byEdge.get(on.edge);
        if (others) others.push(on);
        else byEdge.set(on.edge, [on]);
      }
    }
    return byEdge;
  }

  private tell(camera: CameraAhead | null): void {
    const { ended } = this.alert;
    if (ended && ended.id === this.shownId) {
      this.deps.note(
        ended.passed
          ? `camera passed #${ended.id}`
          : `camera out of sight #${ended.id} at ${ended.distanceM} m`,
      );
    }
    if (camera && camera.id !== this.shownId) {
      const limit = camera.limitKph === undefined ? 'no limit' : `limit ${camera.limitKph}`;
      const source = camera.listed ? '' : ' (OSM only)';
      this.deps.note(`camera ahead #${camera.id} in ${Math.round(camera.distanceM)} m, ${limit}${source}`);
    }
    this.shownId = camera?.id ?? null;
  }
}

function weightsAt(
  roads: RoadsNear,
  position: DotOnRoads,
  weights?: RoadWeights | null,
): readonly WeightedRoad[] {
  if (weights?.key === roads.key) return weights.weights;
  return roadsUnder(roads, position).map(road => ({ ...road, edge: road.edge?.id ?? null }));
}
