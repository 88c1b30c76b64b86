import { useMemo } from 'react';
import { useT } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import type { Observable } from '../../platform/observable';
import { useRouteSnapshot, useRuntime } from '../../providers/runtime';
import { hasBrokenFile } from '../../services/offline-map/brokenFiles';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import { ScreenNote } from '../../theme/section';
import { byDetour, useDetours } from './detours';
import { PlaceSection } from './PlaceSection';
import type { SearchRegion } from './regionInUse';
import { useFirstRows } from './useFirstRows';
import type { PickMode } from './usePicking';
import { usePlaceFinder } from './usePlaceFinder';

export interface SearchResultsProps {
  typed: Observable<string>;
  region: SearchRegion;
  mode: PickMode;
  onPick(place: Place): void;
}

const NONE: Place[] = [];

/** What the typed text leads to. */
export function SearchResults({ typed, region, mode, onPick }: SearchResultsProps) {
  const { t } = useT();
  const { position } = useRuntime();
  const route = useRouteSnapshot();
  const { within, places: found } = usePlaceFinder(typed, region, position.getSnapshot);
  const places = found ?? NONE;
  const isAdding = mode === 'adding';
  useDetours(places, isAdding && route?.status === 'active');

  const estimates = isAdding ? route?.estimates : undefined;
  // The same until there are others: the rows aren't drawn again for a letter that hasn't been searched for.
  const count = useFirstRows(places);
  const entries = useMemo(
    () =>
      byDetour(places, estimates, typed.get())
        .slice(0, count)
        .map(place => ({ place })),
    [typed, places, estimates, count],
  );
  return (
    <>
      {entries.length > 0 && <PlaceSection entries={entries} mode={mode} onPick={onPick} />}
      {found?.length === 0 &&
        (within === 'index' ? <NothingFound /> : <ScreenNote>{t('noDestinations')}</ScreenNote>)}
      {within === 'cities' && <ScreenNote>{t('searchNeedsData')}</ScreenNote>}
    </>
  );
}

/** What a search in a damaged file did not find may well be there. */
export function NothingFound() {
  const { t } = useT();
  const isDamaged = hasBrokenFile(useMapPacks().installed);
  return <ScreenNote>{t(isDamaged ? 'searchDamaged' : 'noSearchResults')}</ScreenNote>;
}
