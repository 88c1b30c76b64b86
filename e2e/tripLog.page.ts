// The trip log over the browser's real files and network, for tests and benchmarks.
import './platform.page';
import { nextTurn } from '../src/platform/clock';
import { kvStore } from '../src/platform/kvStore';
import { createRecorderRig } from '../src/triplog/testing/recorderRig';
import { createTripFiles } from '../src/triplog/tripFiles';
import { TripUploader } from '../src/triplog/upload/tripUploader';
import * as transport from '../src/triplog/upload/uploadTransport';

const MIB = 1024 * 1024;

/** Records second after second until the browser is gone; the console tells the last note that is safe. */
async function recordForever(): Promise<void> {
  const rig = createRecorderRig();
  rig.recorder.manualStart();
  for (let second = 0; ; second++) {
    rig.pass(1, () => rig.recorder.note(String(second)));
    await platform.written();
    console.log(`recorded ${second}`);
  }
}

/** A trip file of that many bytes, in which every MiB is another. */
function writeTrip(name: string, bytes: number): void {
  const file = createTripFiles().create(name);
  for (let at = 0; at < bytes; at += MIB) {
    file.write(new Uint8Array(Math.min(MIB, bytes - at)).fill(1 + at / MIB));
  }
  file.close();
}

/** Connects with the code and sends all trips. */
async function upload(baseUrl: string, code: string) {
  const { recorder } = createRecorderRig();
  const uploader = new TripUploader({
    ...transport,
    baseUrl,
    store: kvStore,
    secrets: transport.uploadSecrets,
    now: Date.now,
    network: transport.networkKind,
    recorder: { getSnapshot: recorder.getSnapshot, tripUri: fileName => recorder.tripUri({ fileName }) },
    removeTrip(fileName) {
      const trip = recorder.getSnapshot().trips.find(trip => trip.fileName === fileName);
      if (trip) recorder.deleteTrip(trip.id);
    },
  });
  const connected = await uploader.connect(code);
  await uploader.run();
  const left = recorder.getSnapshot().trips.map(({ fileName }) => fileName);
  return { connected, status: uploader.getSnapshot().status, left };
}

/** Packs all trips, and tells how long the page then had to wait for its turns. */
async function archive() {
  const { recorder } = createRecorderRig();
  const waitsMs: number[] = [];
  const startMs = performance.now();
  let lastMs = startMs;
  let going = true;
  const turn = () => {
    const nowMs = performance.now();
    waitsMs.push(nowMs - lastMs);
    lastMs = nowMs;
    if (going) nextTurn(turn);
  };
  nextTurn(turn);
  await recorder.archiveAll();
  going = false;
  const tookMs = performance.now() - startMs;
  waitsMs.sort((a, b) => a - b);
  const p99Ms = waitsMs[Math.floor(0.99 * waitsMs.length)];
  return { tookMs, turns: waitsMs.length, longestMs: waitsMs[waitsMs.length - 1], p99Ms };
}

const functions = { recordForever, writeTrip, upload, archive };

declare global {
  var tripLog: typeof functions;
}
globalThis.tripLog = functions;
