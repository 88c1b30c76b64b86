import { readDeviceDetails } from './deviceDetails';
import { PlatformError } from './errors';
import { openKeyValue } from './keyValue';
import { loadLibraries } from './libraries';
import { type Problem, showProblem, showStartProblem, watchForBlankPage } from './problem';
import { openStore } from './store/client';
import { keepForGoodUnseen } from './store/lasting';
import type { ReadAtOnce } from './store/pageDisk';
import { registerServiceWorker } from './updates';

/** Marks, in the tab's own storage, why the page was loaded again. The page's own script reads the first, too. */
const STOPPED = 'vurov.stopped';
const ISOLATING = 'vurov.isolating';
const RELOAD_PATIENCE_MS = 5000;

export interface StartOptions {
  /** These files are there at once for who reads them; all others can only be read while the page goes on. */
  readAtOnce: ReadAtOnce;
  /** Loads what needs no device, together with the libraries. */
  meanwhile?(): void;
}

/**
 * Makes the device ready; nothing else of the app may load earlier, but for what needs no device. When the start fails, the
 * page says what to do and the promise never settles, so that no half-working app starts.
 */
export async function start({ readAtOnce, meanwhile = () => {} }: StartOptions): Promise<void> {
  try {
    if (sessionStorage.getItem(STOPPED)) {
      sessionStorage.removeItem(STOPPED);
      return await end('elsewhere');
    }
    await isolate();
    const opened = Promise.all([
      openStore(readAtOnce, { onTakenOver: stop, onGone: () => loadAnew(RELOAD_PATIENCE_MS) }),
      readDeviceDetails(),
    ]);
    loadLibraries();
    meanwhile();
    await opened;
    await openKeyValue();
    void keepForGoodUnseen();
    watchForBlankPage();
  } catch (error) {
    console.error(error);
    showStartProblem(error);
    await new Promise(() => {});
  }
}

/**
 * Without isolation the browser gives no shared memory. Hosts that can't send the headers for it get them from
 * the service worker, which answers from the second load on.
 */
async function isolate(): Promise<void> {
  const registered = registerServiceWorker();
  if (crossOriginIsolated) {
    sessionStorage.removeItem(ISOLATING);
    registered.catch(error => console.warn('no start without a network', error));
    return;
  }
  const triedBefore = sessionStorage.getItem(ISOLATING) !== null;
  const kept = registered.catch(error => {
    // A line that was cut says nothing about the address.
    if (error instanceof PlatformError) throw error;
    return false;
  });
  if (triedBefore || !(await kept)) return end('isolation');
  sessionStorage.setItem(ISOLATING, '1');
  await reload();
}

/** A newer page has the files. Loading anew ends everything that still runs here: sound, sensors, the adapter. */
function stop(): void {
  sessionStorage.setItem(STOPPED, '1');
  loadAnew(RELOAD_PATIENCE_MS);
}

/** Chromium loses a load that comes just as a newer service worker takes over, and the old page would run on. */
function loadAnew(patienceMs: number): void {
  location.reload();
  setTimeout(loadAnew, patienceMs, 2 * patienceMs);
}

function end(problem: Problem): Promise<never> {
  showProblem(problem);
  return new Promise(() => {});
}

function reload(): Promise<never> {
  location.reload();
  return new Promise(() => {});
}
