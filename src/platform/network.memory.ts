import { Emitter, type Unsubscribe } from './emitter';
import type { NetworkState } from './network';

const WIFI: NetworkState = { connected: true, type: 'wifi', expensive: false };
const listeners = new Emitter<[NetworkState]>();
let state = WIFI;

export const fake = {
  set(next: Partial<NetworkState>) {
    state = { ...state, ...next };
    listeners.emit(state);
  },
  reset() {
    state = WIFI;
  },
};

export async function getNetwork(): Promise<NetworkState> {
  return state;
}

export function onNetwork(listener: (state: NetworkState) => void): Unsubscribe {
  const unsubscribe = listeners.on(listener);
  let subscribed = true;
  queueMicrotask(() => subscribed && listener(state));
  return () => {
    subscribed = false;
    unsubscribe();
  };
}
