import { getAppState } from '../../platform/appState';
import type { Unsubscribe } from '../../platform/emitter';
import { vehicleLink } from '../../platform/modules/vehicleLink';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import { isHeldForUpdater } from '../../vehicle/adapters/firmware';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { initSentry } from '../reports/crashReports';
import type { Source } from '../source';

/** The task that the system runs when one of the car's devices comes into range. */
export const WAKE_TASK = 'VehicleWake';
export const WAKE_WAIT_MS = 540_000;

/** The parts of the running app that a wake needs. */
export interface WakeDeps {
  link: Source<Pick<LinkSnapshot, 'link' | 'error' | 'activeDeviceId'>>;
  recorder: Source<Pick<RecorderSnapshot, 'state'>> & { note(text: string): void };
  health: { woken(reason: string): void };
  /** Settles when an adapter answers or none can; with the ignition off it may never do. */
  autoConnect(): Promise<void>;
}

/** The body of the task; `start` builds the app's services, which go on when the task has ended. */
export function vehicleWakeTask(start: () => WakeDeps) {
  return async ({ how = 'device appeared' }: { how?: unknown }): Promise<void> => {
    initSentry();
    await runWake(String(how), start());
  };
}

/** On an iPhone the system starts the app when the phone has moved; its position then has to be followed at once. */
export function iosDriveWake(start: () => WakeDeps & { position: { start(): Promise<void>; stop(): void } }) {
  return async (): Promise<void> => {
    initSentry();
    const app = start();
    app.position.start().catch(error => console.warn('no position', error));
    await vehicleWakeTask(() => app)({ how: 'location' });
    if (getAppState() !== 'active') app.position.stop();
  };
}

/** Connects the adapter and waits for the drive to begin. Resolves with the line that tells how it went. */
export async function runWake(how: string, deps: WakeDeps): Promise<string> {
  const note = (text: string) => {
    deps.recorder.note(text);
    console.info(text);
  };
  deps.health.woken(how);
  note(`app woken: ${how}`);
  const outcome = `wake: ${await tripOrEnd(deps)}`;
  note(outcome);
  return outcome;
}

/** The first thing that makes further waiting useless. */
function tripOrEnd(deps: WakeDeps): Promise<string> {
  return new Promise(resolve => {
    // Before the attempt has ended, an adapter that isn't there yet means nothing.
    let hasTried = false;
    const look = () => {
      if (deps.recorder.getSnapshot().state === 'recording') end('trip recording');
      else if (hasTried) {
        const reason = whyGone(deps.link.getSnapshot());
        if (reason) end(reason);
      }
    };
    const unsubscribers: Unsubscribe[] = [deps.recorder.subscribe(look), deps.link.subscribe(look)];
    const timer = setTimeout(() => end(`no trip in ${WAKE_WAIT_MS / 60_000} min`), WAKE_WAIT_MS);
    const end = (outcome: string) => {
      for (const unsubscribe of unsubscribers) unsubscribe();
      clearTimeout(timer);
      resolve(outcome);
    };
    deps.autoConnect().then(
      () => {
        hasTried = true;
        look();
      },
      error => end(`connect failed (${error.message})`),
    );
  });
}

/** Why no adapter will come; null while one is in use. */
function whyGone({
  link,
  error,
  activeDeviceId,
}: ReturnType<WakeDeps['link']['getSnapshot']>): string | null {
  if (link === 'error') return `link error (${error?.code ?? 'unknown'})`;
  if (activeDeviceId !== null) return null;
  if (isHeldForUpdater()) return 'the adapter is held for a firmware update';
  if (vehicleLink.getBluetoothState() === 'notDetermined') return 'no Bluetooth permission';
  return 'no adapter remembered';
}
