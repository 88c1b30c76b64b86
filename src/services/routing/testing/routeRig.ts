import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { bearingRad, haversineM } from '../../../nav/geo/geodesy';
import { memorySource } from '../../../nav/mapmatch/graph/byteSource';
import type { OpenRoads } from '../../../nav/mapmatch/graph/openRoads';
import { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import type { IndexPlace } from '../../../nav/search/stops';
import { Emitter } from '../../../platform/emitter';
import type { KvStore } from '../../../platform/kvStore';
import type { RouteProgressRow, RouteRow } from '../../../triplog/rows';
import type { ShownPosition } from '../../position/shownPosition';
import { RouteService } from '../routeService';
import type { RouteServiceDeps } from '../routeService/routeServiceDeps';
import type { RouteSnapshot } from '../routeSnapshot';

/** A Saturday: no rush hour. */
const START_MS = Date.UTC(2024, 5, 1, 12);

/** A car that drives about with a route service, on a clock of its own. */
export class RouteRig {
  nowMs = START_MS;
  /** What each look into the road graph's file takes. */
  readMs = 0;
  /** The longest that the page was held up. */
  longestTurnMs = 0;
  readonly notes: string[] = [];
  readonly rows: RouteRow[] = [];
  readonly progress: RouteProgressRow[] = [];
  readonly saved = new Map<string, string>();
  places: IndexPlace[] = [];
  /** Every road graph that was opened. */
  readonly graphs: { key: string; isOpen: boolean }[] = [];
  private map: string | null = 'town:1';
  private clockOffMs = 0;
  private areRoadsBroken = false;
  private graph: TiledRoadGraph | null = null;
  routes: RouteService;
  private position: ShownPosition | null = null;
  private readonly moved = new Emitter<[]>();
  private readonly waiting: { atMs: number; run: () => void }[] = [];

  constructor(private graphFile: Uint8Array) {
    this.routes = this.restart();
  }

  /** What the app builds at its start. */
  restart(): RouteService {
    this.waiting.length = 0;
    this.moved.clear();
    this.routes = new RouteService(this.deps());
    return this.routes;
  }

  private deps(): RouteServiceDeps {
    const { saved, notes, rows, progress } = this;
    const store: KvStore = {
      getJson: key => JSON.parse(saved.get(key) ?? 'null'),
      setJson: (key, value) => saved.set(key, JSON.stringify(value)),
    };
    return {
      position: { getSnapshot: () => this.position, subscribe: listener => this.moved.on(listener) },
      openGraph: () => this.openRoads(),
      graphKey: () => this.map,
      places: () => ({
        hasPlaces: true,
        placesIn: (box, categories) =>
          this.places.filter(({ lat, lon, category }) => {
            const isInside = lat >= box.south && lat <= box.north && lon >= box.west && lon <= box.east;
            return isInside && (categories?.has(category) ?? true);
          }),
      }),
      store,
      defer: (run, ms) => {
        const entry = { atMs: this.nowMs + ms, run };
        this.waiting.push(entry);
        return () => {
          entry.run = () => {};
        };
      },
      note: text => notes.push(text),
      log: {
        route: row => rows.push(row),
        point() {},
        maneuver() {},
        progress: row => progress.push(row),
      },
      nowUs: () => this.nowMs * 1000,
      now: () => this.nowMs + this.clockOffMs,
    };
  }

  private openRoads(): OpenRoads | null {
    const { map: key } = this;
    if (key === null) return null;
    const entry = { key, isOpen: true };
    this.graphs.push(entry);
    return {
      key,
      graph: this.openGraph(),
      close() {
        entry.isOpen = false;
      },
    };
  }

  private openGraph(): TiledRoadGraph {
    const file = memorySource(this.graphFile);
    const read = (offset: number, length: number) => {
      if (this.areRoadsBroken) throw new Error(`short read at ${offset}`);
      this.nowMs += this.readMs;
      return file.read(offset, length);
    };
    this.graph = new TiledRoadGraph({ ...file, size: file.size, read }, new LocalFrame({ lat: 0, lon: 0 }));
    return this.graph;
  }

  get snapshot(): RouteSnapshot | null {
    return this.routes.getSnapshot();
  }

  /** Lets time pass with the car where it is. */
  wait(seconds = 0): void {
    const untilMs = this.nowMs + seconds * 1000;
    for (;;) {
      const due = this.waiting.filter(({ atMs }) => atMs <= untilMs).sort((a, b) => a.atMs - b.atMs)[0];
      if (!due) break;
      this.waiting.splice(this.waiting.indexOf(due), 1);
      this.nowMs = Math.max(this.nowMs, due.atMs);
      const begunMs = this.nowMs;
      due.run();
      this.longestTurnMs = Math.max(this.longestTurnMs, this.nowMs - begunMs);
    }
    this.nowMs = Math.max(this.nowMs, untilMs);
  }

  /** Makes every read of the road graph fail, or not any more. */
  breakRoads(broken: boolean): void {
    this.areRoadsBroken = broken;
    this.graph?.trim(0);
  }

  /** Takes the position away, as before the first one. */
  hide(): void {
    this.position = null;
  }

  /** Another release of the map, another region's, or none. */
  useMap(key: string | null, graphFile = this.graphFile): void {
    this.map = key;
    this.graphFile = graphFile;
  }

  /** Puts the phone's clock forward while all else goes on. */
  setClock(forwardMs: number): void {
    this.clockOffMs = forwardMs;
  }

  /** Shows the car somewhere, and lets everything that this sets off come to its end. */
  show(at: LatLon, more: Partial<ShownPosition> = {}): void {
    const { lat, lon } = at;
    this.position = {
      lat,
      lon,
      accuracyM: 8,
      timestamp: this.nowMs,
      source: 'fused',
      trust: 'TRUSTED',
      ...more,
    };
    this.moved.emit();
    this.wait();
  }

  /** Nobody knows any more where the car is. */
  lose(): void {
    this.position = null;
    this.moved.emit();
    this.wait();
  }

  /** Drives from place to place, with a position each second, until `isOver`. */
  drive(
    line: readonly LatLon[],
    options: { speedMps?: number; shown?: Partial<ShownPosition>; isOver?: () => boolean } = {},
  ): void {
    const { speedMps = 12, shown, isOver = () => false } = options;
    for (let i = 1; i < line.length; i++) {
      const [a, b] = [line[i - 1], line[i]];
      const lengthM = haversineM(a, b);
      for (let m = speedMps; m <= lengthM; m += speedMps) {
        this.wait(1);
        const at = {
          lat: a.lat + (m / lengthM) * (b.lat - a.lat),
          lon: a.lon + (m / lengthM) * (b.lon - a.lon),
        };
        this.show(at, { speedMps, headingRad: bearingRad(a, b), ...shown });
        if (isOver()) return;
      }
    }
  }

  /** Drives as the route says, whichever that is, until it has arrived or `isOver`. */
  driveRoute(options: { speedMps?: number; isOver?: () => boolean } = {}): void {
    const isOver = () => this.snapshot?.guidance?.state === 'arrived' || (options.isOver?.() ?? false);
    while (!isOver()) {
      const { plan, planId, guidance } = this.snapshot!;
      const { alongM } = guidance!;
      const ahead = [guidance!.progressAt, ...plan!.coordinates.slice(guidance!.passedIndex + 1)];
      this.drive(ahead, { ...options, isOver: () => isOver() || this.snapshot?.planId !== planId });
      if (this.snapshot?.guidance?.alongM === alongM) throw new Error('the route leads nowhere');
    }
  }
}
