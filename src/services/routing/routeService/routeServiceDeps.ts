import type { OpenRoads } from '../../../nav/mapmatch/graph/openRoads';
import type { SearchIndex } from '../../../nav/search/searchIndex';
import type { KvStore } from '../../../platform/kvStore';
import type {
  RouteManeuverRow,
  RoutePointRow,
  RouteProgressRow,
  RouteRow,
  RouteStopRow,
} from '../../../triplog/rows';
import type { ShownPosition } from '../../position/shownPosition';
import type { Source } from '../../source';
import type { RoutePlan } from '../routePlan';

export interface RouteServiceDeps {
  position: Source<ShownPosition | null>;
  /**
   * The router's own roads, open for as long as there is a route; the next route takes them over. Null without a road graph: the
   * next plan asks again.
   */
  openGraph(): OpenRoads | null;
  /** The key of the graph that `openGraph` would give now: another map may be in use, or none. Without it they stay the same. */
  graphKey?(): string | null;
  /** The places of the active region. Asked each time, never kept. */
  places?(): Pick<SearchIndex, 'hasPlaces' | 'placesIn'> | null;
  /** Where the route outlives the app. */
  store?: KvStore;
  /** Runs once after so many ms, 0 being the next turn; returns what takes it back. */
  defer?(run: () => void, ms: number): () => void;
  /** Hears of every plan that is followed from now on, with the key of its road graph, and of the end of the route. */
  onRoute?(plan: RoutePlan | null, graphKey?: string): void;
  note?(text: string): void;
  log?: RouteLog;
  /** Monotonic. */
  nowUs(): number;
  /** UTC ms. */
  now?(): number;
}

/** The rows of the trip log that a route fills. */
export interface RouteLog {
  route(row: RouteRow): void;
  point(row: RoutePointRow): void;
  maneuver(row: RouteManeuverRow): void;
  stop?(row: RouteStopRow): void;
  progress(row: RouteProgressRow): void;
}
