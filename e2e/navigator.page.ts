// The navigator in its worker.
import type { LatLon } from '../src/nav/geo/frame';
import type { NavInput } from '../src/nav/mapmatch/host/navigatorHost';
import type { NavigatorSnapshot } from '../src/nav/mapmatch/host/snapshot';
import { WorkerNavigatorHost } from '../src/nav/mapmatch/host/workerHost';
import * as files from '../src/platform/files';
import { startNavigatorWorker } from '../src/services/position/navRuntime';

/** Writes the road graph to the browser's files, feeds the batches, and gives the snapshot after each. */
async function play(batches: NavInput[][], roads: { bytes: number[]; centre: LatLon }) {
  const uri = `${files.documentsUri}/town.graph.bin`;
  const writer = files.openWrite(uri);
  writer.write(Uint8Array.from(roads.bytes));
  writer.close();
  await files.prepare(uri);

  const link = startNavigatorWorker();
  const snapshots: (NavigatorSnapshot | null)[] = [];
  const errors: string[] = [];
  link.onReply(reply => snapshots.push(reply.snapshot));
  const host = new WorkerNavigatorHost(link, { nowMs: Date.now, error: text => errors.push(text) });
  host.create({}, 'engine-running');
  host.setRoadGraph({ key: 'town', file: { path: files.pathOf(uri), centre: roads.centre } });
  await Promise.all(batches.map(batch => new Promise<void>(done => host.feed(batch, () => {}, done))));
  return { snapshots, errors };
}

declare global {
  var playDrive: typeof play;
}

globalThis.playDrive = play;
