import { Emitter } from './emitter';
import type { UpdateState, Updates } from './updates';

const NONE: UpdateState = { pending: false, downloaded: null };
const listeners = new Emitter();
const defaults = {
  enabled: true,
  embeddedLaunch: false,
  emergencyLaunch: false,
  updateId: 'running' as string | null,
  runtimeVersion: '1' as string | null,
  createdAt: new Date(Date.UTC(2025, 0, 1)) as Date | null,
};
let state = NONE;
let offered: UpdateState['downloaded'] = null;

export const fake = {
  /** The calls of `check`, `fetch` and `reload` so far. */
  calls: [] as string[],
  /** What the server has; null: nothing newer. */
  offer(update: UpdateState['downloaded']) {
    offered = update;
  },
  /** Changes what is told about the running script. */
  setRunning(running: Partial<typeof defaults>) {
    Object.assign(updates, running);
  },
  reset() {
    Object.assign(updates, defaults);
    fake.calls.length = 0;
    offered = null;
    state = NONE;
  },
};

export const updates: Updates = {
  ...defaults,
  async check() {
    fake.calls.push('check');
    return offered !== null;
  },
  async fetch() {
    fake.calls.push('fetch');
    if (!offered) return;
    state = { pending: true, downloaded: offered };
    listeners.emit();
  },
  reload() {
    fake.calls.push('reload');
    return new Promise<never>(() => {});
  },
  getState: () => state,
  subscribe: listeners.on,
};
