import { startTransition, useEffect, useState } from 'react';
import { useT } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import type { Place } from '../../nav/search/place';
import type { Unsubscribe } from '../../platform/emitter';
import type { Observable } from '../../platform/observable';
import { findResults, resultPlace, type Searchable, type TextSearch, textSearch } from './placeSearch';
import { runInTurns } from './turns';

/** Between the last keystroke and the search. */
const SEARCH_AFTER_MS = 120;
/** The next letter doesn't wait for the search of the one before. */
const PACE = { busyMs: 8, pauseMs: 0 };

export interface Found {
  within: TextSearch['within'];
  /** While the driver types on, still those of the text before. Null: it hasn't been looked for them yet. */
  places: Place[] | null;
}

const NOT_YET: Found = { within: 'index', places: null };

/**
 * Looks for a text as it is being typed. A letter draws nothing again by itself, only what it leads to. `near` is asked
 * when a search begins.
 */
export function usePlaceFinder(
  typed: Observable<string>,
  region: Searchable,
  near: () => LatLon | null,
): Found {
  const { language, t } = useT();
  const [found, setFound] = useState(NOT_YET);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let giveUp: Unsubscribe | undefined;
    let shown = NOT_YET;
    const show = (next: Found) => {
      shown = next;
      // Drawing a list takes a phone as long as a search: a letter that comes meanwhile goes first.
      startTransition(() => setFound(next));
    };
    const stop = () => {
      clearTimeout(timer);
      giveUp?.();
    };
    const look = () => {
      stop();
      const search = textSearch(typed.get(), region);
      if (search.within !== 'index') {
        show(search);
        return;
      }
      const { index, query, within } = search;
      // That nothing was found was said of another text.
      if (shown.within !== within || !shown.places?.length) show(NOT_YET);
      timer = setTimeout(() => {
        giveUp = runInTurns(findResults(index, query, near()), PACE, results =>
          show({ within, places: results.map(result => resultPlace(result, language, t)) }),
        );
      }, SEARCH_AFTER_MS);
    };
    look();
    const unsubscribe = typed.subscribe(look);
    return () => {
      stop();
      unsubscribe();
      setFound(NOT_YET);
    };
  }, [typed, region, near, language, t]);
  return found;
}
