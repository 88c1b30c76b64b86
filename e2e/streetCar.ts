import { provideMapServices } from '../src/components/map/testing/mapServices';
import type { LatLon } from '../src/nav/geo/frame';
import type { TiledRoadGraph } from '../src/nav/mapmatch/graph/roadGraph';
import { Rng } from '../src/nav/mapmatch/particles/rng';
import { wander } from '../src/nav/mapmatch/sim/drive';
import { type DrivenPath, drivenPath } from '../src/nav/mapmatch/sim/path';
import { nowMs, nowUs } from '../src/platform/clock';
import { activeRoadGraph } from '../src/services/offline-map/offlineMaps';
import type { ShownPosition } from '../src/services/position/shownPosition';
import type { RoutePlan } from '../src/services/routing/routePlan';
import { plainGuidance, plainRoute } from '../src/services/routing/testing/plainRoute';

/** Metres between the points of a simulated path, and how many of them make one of the route line. */
const STEP_M = 0.5;
const LINE_EVERY = 24;
/** The position service publishes as often. */
const TICK_MS = 100;

interface Way {
  graph: TiledRoadGraph;
  path: DrivenPath;
  plan: RoutePlan;
}

/** A car on the streets of the installed region, and services that know about it. */
export class DrivenCar {
  private readonly services = provideMapServices();
  private way: Way | null = null;
  private alongM = 0;
  private speedMps = 0;
  private tickedMs = 0;

  constructor() {
    setInterval(() => this.tick(), TICK_MS);
  }

  get position(): ShownPosition | null {
    return this.services.known.position;
  }

  get chosen(): number[] {
    return this.services.chosen;
  }

  /** Puts the car at the start of a way through the region; the same number is the same way. */
  place(seed: number, lengthM: number): void {
    this.way = wayOf(seed, lengthM);
    this.alongM = 0;
    this.speedMps = 0;
    this.publish(this.way);
  }

  drive(speedMps: number): void {
    this.speedMps = speedMps;
  }

  /** Shows the car's way as its route, with another one to take instead. */
  startRoute(otherSeed: number): Record<'route' | 'other', LatLon[]> {
    const { plan } = this.way!;
    const other = wayOf(otherSeed, plan.lengthM).plan;
    const labelAt = other.coordinates[other.coordinates.length >> 2];
    const destination = plan.coordinates.at(-1)!;
    const route = plainRoute({
      destination,
      plan,
      maneuvers: [{ kind: 'arrive', atM: plan.lengthM, turnRad: 0, ...destination }],
      alternatives: [{ plan: other, deltaS: 180, labelAt }],
    });
    this.services.know({ route });
    return { route: plan.coordinates, other: other.coordinates };
  }

  private tick(): void {
    const now = nowMs();
    const passedS = (now - this.tickedMs) / 1000;
    this.tickedMs = now;
    if (!this.way || this.speedMps === 0) return;
    this.alongM = Math.min(this.way.path.lengthM - 1, this.alongM + passedS * this.speedMps);
    this.publish(this.way);
  }

  private publish({ path, graph, plan }: Way): void {
    const { alongM, speedMps, services } = this;
    const i = Math.min(path.e.length - 1, Math.round(alongM / STEP_M));
    const at = graph.frame.toCoordinate(path.e[i], path.n[i]);
    const moving = { ...at, headingRad: path.headingRad[i], speedMps };
    services.advance({ ...moving, tUs: nowUs() });
    const remainingM = plan.lengthM - alongM;
    const guidance = plainGuidance({
      progressAt: at,
      alongM,
      remainingM,
      remainingS: remainingM / 10,
      toNextM: remainingM,
      passedIndex: Math.floor(i / LINE_EVERY),
    });
    const { route } = services.known;
    services.know({
      position: { ...moving, accuracyM: 4, timestamp: Date.now(), source: 'fused', trust: 'TRUSTED' },
      route: route && { ...route, guidance },
    });
  }
}

function wayOf(seed: number, lengthM: number): Way {
  const { graph } = activeRoadGraph.current()!;
  const path = drivenPath(graph, wander(graph, { lengthM, random: new Rng(seed), e: 0, n: 0 }));
  const coordinates = Array.from(path.e, (e, i) => ({ e, n: path.n[i] }))
    .filter((_, i) => i % LINE_EVERY === 0)
    .map(({ e, n }) => graph.frame.toCoordinate(e, n));
  const plan = {
    coordinates,
    lengthM: path.lengthM,
    durationS: path.lengthM / 10,
    legs: [],
    offRoadM: { start: 0, end: 0 },
  };
  return { graph, path, plan };
}
