import { useSyncExternalStore } from 'react';
import { isReduceMotion, onReduceMotion } from '../platform/display';

let reduced = false;
let watching = false;
const listeners = new Set<() => void>();

/** Whether the user asked the system for less motion; false until it has answered. */
export function useReduceMotion(): boolean {
  return useSyncExternalStore(subscribe, getReduced, getReduced);
}

const getReduced = () => reduced;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  watch();
  return () => {
    listeners.delete(listener);
  };
}

/** The first subscriber starts the watch, which then lasts as long as the app. */
function watch(): void {
  if (watching) return;
  watching = true;
  onReduceMotion(set);
  isReduceMotion().then(set, error => console.warn('reduced motion is unknown', error));
}

function set(on: boolean): void {
  if (on === reduced) return;
  reduced = on;
  for (const listener of [...listeners]) listener();
}
