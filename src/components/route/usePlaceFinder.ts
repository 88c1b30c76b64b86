import { useEffect, useMemo, useState } from 'react';
import { useT } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import type { Place } from '../../nav/search/place';
import type { SearchResult } from '../../nav/search/results';
import type { SearchIndex } from '../../nav/search/searchIndex';
import { findResults, resultPlace } from './placeSearch';

/** Between the last keystroke and the search. */
const SEARCH_AFTER_MS = 120;

/** What was found, with what it was found in and for. */
interface Search {
  index: SearchIndex | null;
  query: string;
  results: SearchResult[];
}

const NOTHING: Search = { index: null, query: '', results: [] };

export interface Found {
  /** While the driver types on, still those of the words before. */
  places: Place[];
  /** They belong to exactly this query. */
  settled: boolean;
}

/** Searches the index for a text as it is being typed. `near` is asked when the search begins. */
export function usePlaceFinder(index: SearchIndex | null, query: string, near: () => LatLon | null): Found {
  const { language, t } = useT();
  const [search, setSearch] = useState(NOTHING);
  const isBlank = !query.trim();
  const isOutdated = search !== NOTHING && (isBlank || search.index !== index);
  if (isOutdated) setSearch(NOTHING);

  useEffect(() => {
    if (!index || isBlank) return;
    const timer = setTimeout(() => {
      setSearch({ index, query, results: findResults(index, query, near()) });
    }, SEARCH_AFTER_MS);
    return () => clearTimeout(timer);
  }, [index, query, isBlank, near]);

  const { results } = isOutdated ? NOTHING : search;
  const places = useMemo(
    () => results.map(result => resultPlace(result, language, t)),
    [results, language, t],
  );
  return { places, settled: !isOutdated && search.query === query };
}
