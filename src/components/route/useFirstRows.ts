import { useEffect, useState } from 'react';

/** As many as a phone shows above its keyboard. */
const FIRST_ROWS = 7;
const REST_MS = 600;
const NEXT_AFTER_MS = 50;

/**
 * Each letter typed brings other places, and most of them would be drawn where nobody sees them. Answers with how many
 * are worth drawing: once the driver has stopped typing some more at a time, so that no finger has to wait.
 */
export function useFirstRows(places: readonly unknown[]): number {
  const [drawn, setDrawn] = useState({ places, count: FIRST_ROWS });
  const count = drawn.places === places ? drawn.count : FIRST_ROWS;
  const isLong = places.length > count;
  useEffect(() => {
    if (!isLong) return;
    const more = () => setDrawn({ places, count: count + FIRST_ROWS });
    const timer = setTimeout(more, count === FIRST_ROWS ? REST_MS : NEXT_AFTER_MS);
    return () => clearTimeout(timer);
  }, [places, count, isLong]);
  return count;
}
