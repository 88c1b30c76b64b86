import { useSyncExternalStore } from 'react';

let closing = false;
const listeners = new Set<() => void>();

/** Tells the whole app whether a sheet is on its way out, so that what it covers can come back with it. */
export function setSheetClosing(next: boolean): void {
  if (next === closing) return;
  closing = next;
  for (const listener of [...listeners]) listener();
}

export function useSheetClosing(): boolean {
  return useSyncExternalStore(subscribe, getClosing, getClosing);
}

const getClosing = () => closing;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
