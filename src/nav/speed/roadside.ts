import { CameraSource, type InstalledCameras } from './cameraSource';
import type { RouteAhead } from './roadAhead';
import type { DotOnRoads } from './roadCandidates';
import { RoadReader, type RoadReaderDeps } from './roadReader';
import type { CameraAhead, RoadWeights, SpeedLimit } from './speedAhead';
import { SpeedLimitSource } from './speedLimitSource';

export interface RoadsideDeps extends RoadReaderDeps {
  /** The cameras of the installed maps. */
  cameras(): InstalledCameras | null;
  /** Writes a line into the trip log. */
  note(text: string): void;
}

/** What the roads around the dot say to the driver. */
export class Roadside {
  private readonly reader: RoadReader;
  private readonly limits: SpeedLimitSource;
  private readonly cameras: CameraSource;

  constructor({ cameras, note, ...roads }: RoadsideDeps) {
    this.reader = new RoadReader(roads);
    this.limits = new SpeedLimitSource({ reader: this.reader, note });
    this.cameras = new CameraSource({ reader: this.reader, note, cameras });
  }

  /** `weights`: where the map matcher sees the car, while it runs. */
  at(
    position: DotOnRoads,
    nowMs: number,
    weights?: RoadWeights,
  ): { speedLimit?: SpeedLimit; cameraAhead?: CameraAhead } {
    const speedLimit = this.limits.at(position, nowMs, weights);
    const cameraAhead = this.cameras.at(position, nowMs, weights);
    return { ...(speedLimit && { speedLimit }), ...(cameraAhead && { cameraAhead }) };
  }

  /** Another limit waits to be shown: call `at` again soon, even if the car stands. */
  waiting(): boolean {
    return this.limits.waiting();
  }

  setRoute(route: RouteAhead | null): void {
    this.limits.setRoute(route);
    this.cameras.setRoute(route);
  }

  /** Forgets the drive and closes the road graph. The next position opens it again. */
  close(): void {
    this.reader.close();
    this.limits.reset();
    this.cameras.reset();
  }
}
