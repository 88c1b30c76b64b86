/*
 * Reads the picked place from the screen's parameter, shows its card and turns the card's exit
 * into navigation; a parameter that yields no place leads to '/route' instead.
 */
import { useMemo } from 'react';
import { useT } from '../../i18n/provider';
import { useParams, useScreens } from '../../platform/screens';
import { ScreenContent } from '../../theme/page';
import { useInstead } from '../screens/useInstead';
import { PlaceCard, type PlaceExit } from './PlaceCard';
import { placeOfLink } from './placeLink';

/** The place that was picked on another screen. */
export function PlaceScreen() {
  const { t } = useT();
  const { place: link } = useParams();
  const { back, replace, dismissAll } = useScreens();
  // The same link keeps the same place object from one render to the next.
  const place = useMemo(() => placeOfLink(link), [link]);

  useInstead(place ? null : '/route');

  // Both 'trip' and 'list' go one screen back.
  function leave(how: PlaceExit) {
    if (how === 'map') dismissAll();
    else if (how === 'adding') replace('/route', { adding: '1' });
    else back();
  }

  return (
    <ScreenContent title={t('route')}>
      {place ? <PlaceCard key={place.id} place={place} onExit={leave} /> : null}
    </ScreenContent>
  );
}
