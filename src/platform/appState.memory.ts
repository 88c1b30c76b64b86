import type { AppState } from './appState';
import type { Unsubscribe } from './errors';
import { createListeners } from './listeners';

const listeners = createListeners<AppState>();
let state: AppState = 'active';

export const fake = {
  set(next: AppState) {
    if (next === state) return;
    state = next;
    listeners.emit(next);
  },
  reset() {
    state = 'active';
  },
};

export function getAppState(): AppState {
  return state;
}

export function onAppState(listener: (state: AppState) => void): Unsubscribe {
  return listeners.add(listener);
}
