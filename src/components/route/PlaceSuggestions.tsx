/*
 * Offers saved places, recent ones and the region's cities as ready rows. Saved and recent places
 * are first cut to the region's bounds, and the mode then decides what shows: while a stop is
 * being added only the saved ones remain, and recent places can be cleared only when a destination
 * is picked. PlaceSection draws the rows and reports the pick.
 */
import { useT } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import { inBounds, places, type SavedPlace, usePlaces } from '../../providers/places';
import { useRouteSnapshot } from '../../providers/runtime';
import { ScreenLink } from '../../theme/buttons';
import { ScreenNote } from '../../theme/section';
import { useDetours } from './detours';
import { PlaceSection, type PlaceSectionProps } from './PlaceSection';
import type { SearchRegion } from './regionInUse';
import { changePlaces, SAVED_ICON } from './savedPlaces';

export interface PlaceSuggestionsProps
  extends Pick<PlaceSectionProps, 'mode' | 'onPick' | 'flashId' | 'onFlashed'> {
  region: SearchRegion;
}

/** Places of the region that need no typing. */
export function PlaceSuggestions({ region, flashId, onFlashed, ...rows }: PlaceSuggestionsProps) {
  const { t } = useT();
  const route = useRouteSnapshot();
  const { bounds, name, cities } = region;
  const isHere = (place: Place) => inBounds(bounds, place);
  const { saved, recent } = usePlaces();
  const savedHere = saved.filter(isHere);
  const recentHere = recent.filter(isHere);
  const isAdding = rows.mode === 'adding';
  // Runs in each mode, as a hook must; the flag tells whether detours are wanted. It gets the same
  // list in the same order as the rows, which show estimates only for the first few.
  useDetours(savedHere, isAdding && route?.status === 'active');

  // A favorite keeps its own title. For home and work the kind becomes the title and the place's
  // title moves below: 'House' saved as home reads 'Home', with 'House' in the detail.
  const savedEntry = (place: SavedPlace) => {
    const { kind, title } = place;
    const icon = SAVED_ICON[kind];
    if (kind === 'favorite') return { place, icon };
    return { place, icon, title: t(kind === 'home' ? 'placeHome' : 'placeWork'), detail: title };
  };
  return (
    <>
      {savedHere.length > 0 && (
        <PlaceSection
          {...rows}
          title={t('savedPlaces')}
          entries={savedHere.map(savedEntry)}
          flashId={flashId}
          onFlashed={onFlashed}
        />
      )}
      {!isAdding && recentHere.length > 0 && (
        <PlaceSection
          {...rows}
          title={t('recentPlaces')}
          entries={recentHere.map(place => ({ place, icon: 'history' }))}
        />
      )}
      {rows.mode === 'destination' && recentHere.length > 0 && (
        <ScreenLink label={t('clearRecent')} onPress={() => changePlaces(places.clearRecent)} />
      )}
      {!isAdding && (
        <PlaceSection
          {...rows}
          title={[t('regionCities'), name].filter(Boolean).join(' · ')}
          entries={cities.map(place => ({ place }))}
        >
          <ScreenNote>{t('noDestinations')}</ScreenNote>
        </PlaceSection>
      )}
    </>
  );
}
