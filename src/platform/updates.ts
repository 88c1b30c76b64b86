import { Emitter, type Unsubscribe } from './emitter';
import { httpError, PlatformError } from './errors';
import { getInTime } from './httpInTime';
import { runningBuild } from './runningBuild';

export interface UpdateState {
  /** A downloaded update waits for a restart. */
  pending: boolean;
  downloaded: { updateId: string; message: string | null } | null;
}

export interface Updates {
  readonly enabled: boolean;
  readonly embeddedLaunch: boolean;
  readonly emergencyLaunch: boolean;
  /** Names the update that runs. */
  readonly updateId: string | null;
  readonly runtimeVersion: string | null;
  readonly createdAt: Date | null;
  /** True: an update is available. */
  check(): Promise<boolean>;
  /** Downloads it; `getState().pending` is then true. */
  fetch(): Promise<void>;
  /** Restarts into it; may reject. */
  reload(): Promise<never>;
  /** The same object until it changes. */
  getState(): UpdateState;
  subscribe(listener: () => void): Unsubscribe;
}

const listeners = new Emitter();
let state: UpdateState = { pending: false, downloaded: null };

export const updates: Updates = {
  enabled: runningBuild !== null && 'serviceWorker' in navigator,
  embeddedLaunch: false,
  emergencyLaunch: false,
  updateId: runningBuild?.id ?? null,
  runtimeVersion: null,
  createdAt: runningBuild && new Date(runningBuild.createdAt),
  async check() {
    return runningBuild !== null && (await newestId()) !== runningBuild.id;
  },
  async fetch() {
    const registration = await ownRegistration();
    await registration.update().catch(error => {
      throw new PlatformError('network', `no connection: ${error.message}`);
    });
    if (registration.installing) await installed(registration.installing);
    await noteWaiting(registration);
  },
  async reload() {
    await ownRegistration();
    // The page itself turns to the newest build whenever it loads.
    location.reload();
    return new Promise<never>(() => {});
  },
  getState: () => state,
  subscribe: listeners.on,
};

/** Keeps the app for use without a network. True when all of it is kept; false where this can't be. */
export async function registerServiceWorker(): Promise<boolean> {
  if (!updates.enabled) return false;
  const registration = await navigator.serviceWorker.register('/serviceWorker.js', {
    updateViaCache: 'none',
  });
  registration.addEventListener('updatefound', () => {
    const { installing } = registration;
    // The first worker of all is no update: nothing runs yet that it would replace.
    if (installing && registration.active)
      installed(installing).then(() => noteWaiting(registration), console.warn);
  });
  await noteWaiting(registration);
  // Otherwise a first worker that fails would be waited for without end.
  if (!registration.active && registration.installing) await installed(registration.installing);
  await navigator.serviceWorker.ready;
  return true;
}

async function newestId(): Promise<string> {
  const { status, body } = await getInTime('/build.json', { headers: { 'cache-control': 'no-cache' } });
  if (status !== 200) throw httpError(status);
  try {
    return JSON.parse(body).id;
  } catch {
    // A hotel's log-in page, for instance, answers every address with itself.
    throw new PlatformError('failed', 'something else answers in the place of the server');
  }
}

async function ownRegistration(): Promise<ServiceWorkerRegistration> {
  const registration = updates.enabled ? await navigator.serviceWorker.getRegistration() : undefined;
  if (!registration) throw new PlatformError('unavailable', 'this build takes no updates');
  return registration;
}

function installed(worker: ServiceWorker): Promise<void> {
  return new Promise((resolve, reject) => {
    worker.addEventListener('statechange', () => {
      if (worker.state === 'installed') resolve();
      if (worker.state === 'redundant')
        reject(new PlatformError('network', 'the update did not arrive whole'));
    });
  });
}

/** The browser also looks for a new build by itself, at every start. */
async function noteWaiting({ waiting }: ServiceWorkerRegistration): Promise<void> {
  if (!waiting) return;
  const { port1, port2 } = new MessageChannel();
  const answer = new Promise<{ id: string; message: string | null }>(resolve => {
    port1.onmessage = event => resolve(event.data);
  });
  waiting.postMessage('build', [port2]);
  const { id, message } = await answer;
  // The worker before has served this page in its place, and may end now.
  if (id === runningBuild?.id) return waiting.postMessage('activate');
  if (id === state.downloaded?.updateId) return;
  state = { pending: true, downloaded: { updateId: id, message } };
  listeners.emit();
}
