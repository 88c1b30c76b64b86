import type { RoadWeights } from '../../../nav/speed/speedAhead';
import type { RouteRoads } from '../../routing/routePlan';
import type { ShownPosition } from '../shownPosition';

/** What the roads around the dot say to the driver. */
export interface Roadside {
  at(
    position: ShownPosition,
    nowMs: number,
    weights?: RoadWeights,
  ): Pick<ShownPosition, 'speedLimit' | 'cameraAhead'>;
  /** Another limit waits to be shown. */
  waiting(): boolean;
  setRoute(route: RouteRoads | null): void;
  /** Closes the road graph until the next position. */
  close(): void;
}
