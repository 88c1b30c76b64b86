import { useEffect, useReducer } from 'react';
import { useT } from '../../i18n/provider';
import { formatAge } from './trustTexts';

const EVERY_MS = 15_000;

/** Milliseconds since a time, UTC ms, kept fresh; 0 without one. */
export function useAgeMs(since: number | undefined, everyMs = EVERY_MS): number {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const isAging = since !== undefined;
  useEffect(() => {
    if (!isAging) return;
    const timer = setInterval(redraw, everyMs);
    return () => clearInterval(timer);
  }, [isAging, everyMs]);
  return since === undefined ? 0 : Date.now() - since;
}

/** "4 min ago"; empty without a time. */
export function useAgeText(since: number | undefined): string {
  const { t } = useT();
  const ageMs = useAgeMs(since);
  return since === undefined ? '' : formatAge(ageMs, t);
}
