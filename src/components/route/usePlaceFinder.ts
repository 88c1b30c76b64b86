import { useEffect, useState } from 'react';
import { useT } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import type { Place } from '../../nav/search/place';
import type { Observable } from '../../platform/observable';
import { findResults, resultPlace, type Searchable, type TextSearch, textSearch } from './placeSearch';

/** Between the last keystroke and the search. */
const SEARCH_AFTER_MS = 120;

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
    let shown = NOT_YET;
    const show = (next: Found) => {
      shown = next;
      setFound(next);
    };
    const look = () => {
      clearTimeout(timer);
      const search = textSearch(typed.get(), region);
      if (search.within !== 'index') {
        show(search);
        return;
      }
      const { index, query, within } = search;
      // That nothing was found was said of another text.
      if (shown.within !== within || !shown.places?.length) show(NOT_YET);
      timer = setTimeout(() => {
        const places = findResults(index, query, near()).map(result => resultPlace(result, language, t));
        show({ within, places });
      }, SEARCH_AFTER_MS);
    };
    look();
    const unsubscribe = typed.subscribe(look);
    return () => {
      clearTimeout(timer);
      unsubscribe();
      setFound(NOT_YET);
    };
  }, [typed, region, near, language, t]);
  return found;
}
