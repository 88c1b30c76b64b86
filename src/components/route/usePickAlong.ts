import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { lastingId } from '../../nav/search/place';
import { useParams, useScreens } from '../../platform/screens';
import { useRuntime } from '../../providers/runtime';
import { offerRouteUndo } from '../../services/navigation/tripUndo';
import type { AlongItem, RouteSnapshot } from '../../services/routing/routeSnapshot';
import { placeName } from '../places/placeTexts';
import { servedName } from './alongPlaces';
import { useAddStop } from './useAddStop';

/** Makes a place on the way a stop of the trip, or lets a car park take the place of what it is for. */
export function usePickAlong(route: RouteSnapshot): (item: AlongItem) => void {
  const { t } = useT();
  const { routes } = useRuntime();
  const { back } = useParams();
  const { place: depth, dismiss, dismissAll } = useScreens();
  const addStop = useAddStop();

  return ({ place, parkFor }) => {
    const { key, lat, lon, category, flags, hours } = place;
    const name = placeName(place, t);
    const stop = { lat, lon, name, id: lastingId(`place:${key}`, place), category, flags, hours };
    if (parkFor) {
      const near = fill(t('parkingNearName'), { name: servedName(route, parkFor) ?? t('droppedPin') });
      offerRouteUndo(routes, route, near);
      routes.parkAt({ ...stop, name: near, detail: name }, parkFor);
    } else {
      const outcome = addStop(stop);
      if (outcome === 'refused') return;
      if (outcome === 'held') return dismissAll();
    }
    dismiss(screensToClose(back, depth));
  };
}

/** Any link can ask for it: never more than there are above the first. */
export function screensToClose(wanted: string | undefined, depth: number): number {
  const count = Math.floor(Number(wanted));
  return Math.max(1, Math.min(count || 1, depth));
}
