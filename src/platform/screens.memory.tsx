import { type ReactElement, useEffect, useRef, useSyncExternalStore } from 'react';
import { Emitter } from './emitter';
import type { ActivityRequest, Screens } from './screens';

export type { ActivityRequest, Screens };

const changed = new Emitter();
let params: Record<string, string | undefined> = {};
let focused = true;
let place = 0;
let brokenLinks: Error | null = null;
let backHandlers: (() => boolean)[] = [];

const call =
  (name: string) =>
  (...args: unknown[]): void => {
    fake.calls.push([name, ...args]);
  };

export const useScreens = (): Screens => ({
  push: call('push'),
  replace: call('replace'),
  setParams: call('setParams'),
  back: call('back'),
  canGoBack: () => place > 0,
  dismiss: call('dismiss'),
  dismissAll: call('dismissAll'),
  place,
});

export function useLastingFirstScreen(): void {}

export const useHasScreen = (path: string): boolean => !fake.missing.includes(path);
export const useHasScreens = () => useHasScreen;

const getParams = () => params;
export const useParams = () => useSyncExternalStore(changed.on, getParams, getParams);

const getFocused = () => focused;
export const useFocused = () => useSyncExternalStore(changed.on, getFocused, getFocused);

export function useFocusEvents(events: { onFocus?(): void; onBlur?(): void }): void {
  const latest = useRef(events);
  latest.current = events;
  const isFocused = useFocused();
  useEffect(() => {
    if (!isFocused) return;
    latest.current.onFocus?.();
    return () => latest.current.onBlur?.();
  }, [isFocused]);
}

export function useClosed(run: () => void): void {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => () => latest.current(), []);
}

export function useSwipeBack(on: boolean): void {
  fake.calls.push(['useSwipeBack', on]);
}

export function useSystemBack(handler: () => boolean): void {
  const latest = useRef(handler);
  latest.current = handler;
  useEffect(() => {
    const run = () => latest.current();
    backHandlers.push(run);
    return () => {
      backHandlers = backHandlers.filter(other => other !== run);
    };
  }, []);
}

export function useBackSteps(count: number, back: () => void): void {
  useSystemBack(() => {
    if (count > 0) back();
    return count > 0;
  });
}

export const ScreenLink = ({ children }: { href: string; children: ReactElement }) => children;

export async function openLink(url: string): Promise<void> {
  fake.calls.push(['openLink', url]);
  if (brokenLinks) throw brokenLinks;
}

export async function openAppSettings(): Promise<void> {
  fake.calls.push(['openAppSettings']);
}

export let startActivity: ((request: ActivityRequest) => Promise<void>) | undefined;

export const fake = {
  calls: [] as unknown[][],
  /** Paths without a screen. */
  missing: [] as string[],
  setParams(next: Record<string, string | undefined>): void {
    params = next;
    changed.emit();
  },
  setFocused(on: boolean): void {
    focused = on;
    changed.emit();
  },
  setPlace(next: number): void {
    place = next;
  },
  /** Makes `openLink` reject with this. */
  breakLinks(error: Error | null): void {
    brokenLinks = error;
  },
  /** Gives the device the operation, as a phone has it. */
  setStartActivity(run: typeof startActivity): void {
    startActivity = run;
  },
  /** The system's back key; true when a handler consumed it. */
  pressBack: (): boolean => backHandlers.at(-1)?.() ?? false,
  reset(): void {
    fake.calls = [];
    fake.missing = [];
    params = {};
    focused = true;
    place = 0;
    brokenLinks = null;
    startActivity = undefined;
    changed.emit();
  },
};
