import type { AppState } from './appState';
import { Emitter, type Unsubscribe } from './emitter';

const listeners = new Emitter<[AppState]>();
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
  return listeners.on(listener);
}
