import { useMemo } from 'react';
import { useT } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import { useRouteSnapshot, useRuntime } from '../../providers/runtime';
import { ScreenNote } from '../../theme/section';
import { byDetour, useDetours } from './detours';
import { PlaceSection } from './PlaceSection';
import { textSearch } from './placeSearch';
import type { SearchRegion } from './regionInUse';
import { useFirstRows } from './useFirstRows';
import type { PickMode } from './usePicking';
import { usePlaceFinder } from './usePlaceFinder';

export interface SearchResultsProps {
  text: string;
  region: SearchRegion;
  mode: PickMode;
  onPick(place: Place): void;
}

/** What the typed text leads to. */
export function SearchResults({ text, region, mode, onPick }: SearchResultsProps) {
  const { t } = useT();
  const { position } = useRuntime();
  const route = useRouteSnapshot();
  const search = useMemo(() => textSearch(text, region), [region, text]);
  const isIndexed = search.within === 'index';
  const found = usePlaceFinder(region.index, isIndexed ? search.query : '', position.getSnapshot);
  const places = isIndexed ? found.places : search.places;
  const isAdding = mode === 'adding';
  useDetours(places, isAdding && route?.status === 'active');

  const estimates = isAdding ? route?.estimates : undefined;
  // The same until there are others: the rows aren't drawn again for a letter that hasn't been searched for.
  const count = useFirstRows(places);
  const entries = useMemo(
    () =>
      byDetour(places, estimates)
        .slice(0, count)
        .map(place => ({ place })),
    [places, estimates, count],
  );
  // Nothing is missing before the search for just this text is through.
  const isMissing = places.length === 0 && (!isIndexed || found.settled);
  return (
    <>
      {entries.length > 0 && <PlaceSection entries={entries} mode={mode} onPick={onPick} />}
      {isMissing && <ScreenNote>{t(isIndexed ? 'noSearchResults' : 'noDestinations')}</ScreenNote>}
      {search.within === 'cities' && <ScreenNote>{t('searchNeedsData')}</ScreenNote>}
    </>
  );
}
