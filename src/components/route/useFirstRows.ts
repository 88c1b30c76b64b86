import { useEffect, useState } from 'react';

/** More than fit on a phone's screen. */
const FIRST_ROWS = 10;
const REST_MS = 600;

/**
 * Each letter typed brings other places, and most of them would be drawn below the screen's edge. Answers with how many
 * are worth drawing: all of them once the driver has stopped typing.
 */
export function useFirstRows(places: readonly unknown[]): number {
  const [rested, setRested] = useState<readonly unknown[] | null>(null);
  const isLong = places.length > FIRST_ROWS;
  useEffect(() => {
    if (!isLong) return;
    const timer = setTimeout(() => setRested(places), REST_MS);
    return () => clearTimeout(timer);
  }, [places, isLong]);
  return rested === places ? places.length : FIRST_ROWS;
}
