import { useMemo } from 'react';
import { useT } from '../../i18n/provider';
import { geoSearchText } from '../../nav/search/geoUri';
import type { Place } from '../../nav/search/place';
import { useRouteSnapshot, useRuntime } from '../../providers/runtime';
import { ScreenNote } from '../../theme/section';
import { byDetour, useDetours } from './detours';
import { PlaceSection } from './PlaceSection';
import { citiesNamed } from './placeSearch';
import type { SearchRegion } from './searchRegion';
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
  const { index, cities } = region;
  const query = geoSearchText(text) ?? text;
  const point = useMemo(() => region.pointAt(text), [region, text]);
  const found = usePlaceFinder(index, point ? '' : query, position.getSnapshot);

  const places = useMemo(() => {
    if (point) return [point];
    if (index) return found.places;
    return citiesNamed(query, cities);
  }, [point, index, found.places, cities, query]);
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
  const isMissing = places.length === 0 && (!index || found.settled);
  return (
    <>
      {entries.length > 0 && <PlaceSection entries={entries} mode={mode} onPick={onPick} />}
      {isMissing && <ScreenNote>{t(index ? 'noSearchResults' : 'noDestinations')}</ScreenNote>}
      {!index && !point && <ScreenNote>{t('searchNeedsData')}</ScreenNote>}
    </>
  );
}
