import { onAppState } from '../../platform/appState';
import { kvStore } from '../../platform/kvStore';
import { reports } from '../../platform/reports';
import { tripsOverLimit } from '../../triplog/tripIndex';
import type { TripRecorder } from '../../triplog/tripRecorder';
import { TripUploader } from '../../triplog/upload/tripUploader';
import * as transport from '../../triplog/upload/uploadTransport';

/** Leaves the end of a trip, and the start of the app, to more urgent work. */
const PRUNE_AFTER_MS = 3000;
const GIGABYTE = 1_000_000_000;

/** Sends testers' trips whenever there is something new to send, or a new chance to. */
export function startUploader(baseUrl: string, recorder: TripRecorder): TripUploader {
  const uploader = new TripUploader({
    ...transport,
    baseUrl,
    store: kvStore,
    secrets: transport.uploadSecrets,
    network: transport.networkKind,
    recorder: {
      getSnapshot: recorder.getSnapshot,
      tripUri: fileName => recorder.tripUri({ fileName }),
    },
    removeTrip(fileName) {
      const trip = recorder.getSnapshot().trips.find(known => known.fileName === fileName);
      if (trip) recorder.deleteTrip(trip.id);
    },
    now: Date.now,
  });
  const run = () => {
    uploader.run().catch(error => reports.exception(error));
  };
  onTripEnd(recorder, run);
  onAppState(state => state === 'active' && run());
  transport.onNetworkChange(run);
  run();
  return uploader;
}

/** Deletes the oldest trips that the storage limit has no room for. What a tester still has to send stays. */
export function pruneTrips(recorder: TripRecorder, uploader: TripUploader | null): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let limitGb = recorder.getSnapshot().settings.storageLimitGb;
  const prune = () => {
    const { trips, current } = recorder.getSnapshot();
    const unsent = uploader?.getSnapshot().name ? uploader.pending() : [];
    recorder.deleteTrips(tripsOverLimit(trips, current?.id ?? null, limitGb * GIGABYTE, new Set(unsent)));
  };
  const pruneSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(prune, PRUNE_AFTER_MS);
  };
  onTripEnd(recorder, pruneSoon);
  recorder.subscribe(() => {
    const { storageLimitGb } = recorder.getSnapshot().settings;
    if (storageLimitGb === limitGb) return;
    limitGb = storageLimitGb;
    pruneSoon();
  });
  pruneSoon();
}

function onTripEnd(recorder: TripRecorder, listener: () => void): void {
  let wasRecording = false;
  recorder.subscribe(() => {
    const isRecording = recorder.getSnapshot().state === 'recording';
    if (wasRecording && !isRecording) listener();
    wasRecording = isRecording;
  });
}
