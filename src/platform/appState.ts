import { Emitter, type Unsubscribe } from './emitter';

/** Only "active" is the foreground. A page is never "inactive". */
export type AppState = 'active' | 'inactive' | 'background';

const listeners = new Emitter<[AppState]>();
let state = visibility();

export function getAppState(): AppState {
  return state;
}

export function onAppState(listener: (state: AppState) => void): Unsubscribe {
  return listeners.on(listener);
}

function visibility(): AppState {
  return document.visibilityState === 'visible' ? 'active' : 'background';
}

function become(next: AppState) {
  if (next === state) return;
  state = next;
  listeners.emit(next);
}

document.addEventListener('visibilitychange', () => become(visibility()));
addEventListener('pagehide', () => become('background'));
// A page kept by the browser's back key comes back without loading anew.
addEventListener('pageshow', () => become(visibility()));
