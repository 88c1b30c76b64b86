// The position service, with its navigator in the worker.
import { type LatLon, LocalFrame } from '../src/nav/geo/frame';
import { memorySource } from '../src/nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../src/nav/mapmatch/graph/roadGraph';
import { routeThrough, simulateDrive, truePoseAt } from '../src/nav/mapmatch/sim/drive';
import * as files from '../src/platform/files';
import { navigatorInWorker } from '../src/services/position/navRuntime';
import { metresFrom } from '../src/services/position/puck/localMetres';
import { PuckFeeder } from '../src/services/position/puck/puckFeeder';
import { createCarRig } from '../src/services/position/testing/carRig';

/** Drives along the junctions and calls `onSecond` on the way. */
async function drive(
  { bytes, centre, junctions }: { bytes: number[]; centre: LatLon; junctions: number[] },
  onSecond: (second: number) => void,
) {
  // The worker gets its roads as the path of a file, so they are written here first. The page
  // reads the same bytes from memory.
  const uri = `${files.documentsUri}/town.graph.bin`;
  const writer = files.openWrite(uri);
  writer.write(Uint8Array.from(bytes));
  writer.close();
  await files.prepare(uri);
  // Each call opens a graph of its own, one for the rig and one for the simulation.
  const openRoads = () => new TiledRoadGraph(memorySource(Uint8Array.from(bytes)), new LocalFrame(centre));
  const roads = {
    key: 'town:1',
    region: 'town',
    graph: openRoads(),
    close() {},
    file: { path: files.pathOf(uri), centre },
  };

  const errors: string[] = [];
  const error = (text: string) => errors.push(text);
  const worker = navigatorInWorker(error);
  // Before the rig is made, so that each feed it sends is counted.
  const answered = watchAnswers(worker);
  const rig = createCarRig({
    ...worker,
    error,
    roadGraph: { current: () => roads, subscribe: () => () => {} },
  });
  // Metres from one puck location to the next. The first is measured from the town's centre and
  // says nothing about gliding.
  const steps: number[] = [];
  let last = centre;
  const feeder = new PuckFeeder({ position: rig.service, nowMs: () => rig.nowUs() / 1000 });
  const feedUserLocation = (lat: number, lon: number) => {
    steps.push(Math.hypot(...metresFrom(last, { lat, lon })));
    last = { lat, lon };
  };
  feeder.register({ feedUserLocation }, { active: () => true, hidden: () => false });
  feeder.start();

  const graph = openRoads();
  // The fixed seed gives the same drive in each run.
  const { inputs, truth } = simulateDrive(graph, routeThrough(graph, junctions), { seed: 2 });
  const playing = rig.playing(inputs, { startUs: truth.startUs, placeAt: tUs => truePoseAt(truth, tUs) });
  // Ten slices make a second: slice 900 calls onSecond with 90, and slices 901 to 909 call
  // nothing.
  for (let slice = 0; ; slice++) {
    const { done, value } = playing.next();
    if (done) return { ...value, steps, errors, notes: rig.told('nav runtime') };
    if (slice % 10 === 0) onSecond(slice / 10);
    // Holds the simulated time until the worker has answered; otherwise the drive would run ahead
    // of it.
    await answered();
  }
}

/** Completes when everything fed so far is answered, or the worker is gone. */
function watchAnswers({
  navigatorHost,
  onNavigatorFailure,
}: ReturnType<typeof navigatorInWorker>): () => Promise<void> {
  const host = navigatorHost!;
  const gone = new Promise(resolve => onNavigatorFailure!(resolve));
  const open = new Set<Promise<void>>();
  // Bound, because the original is called below without its object.
  const feed = host.feed.bind(host);
  host.feed = (inputs, onFix, done) => {
    const answer = new Promise<void>(resolve => {
      feed(inputs, onFix, () => {
        // The caller's own callback runs first, so the rig has the result before the wait ends.
        done();
        resolve();
      });
    });
    open.add(answer);
  };
  return async () => {
    // A dead worker leaves its feeds unanswered for good, so its failure ends the wait as well.
    // From then on gone stays resolved and no wait holds up the drive.
    await Promise.race([Promise.all(open), gone]);
    open.clear();
  };
}

declare global {
  var driveThroughTown: typeof drive;
  /** The page's workers in the order of their start. */
  var workers: Worker[];
}

globalThis.driveThroughTown = drive;
globalThis.workers = [];
// Extends the browser's own class, which is read before the name is replaced. Each new worker
// lands in the list, so the test can reach the latest with at(-1).
globalThis.Worker = class extends Worker {
  constructor(url: string | URL, options?: WorkerOptions) {
    super(url, options);
    workers.push(this);
  }
};
