import { useCallback } from 'react';
import type { Place } from '../../nav/search/place';
import { closeKeyboard } from '../../platform/controls';
import { useScreens } from '../../platform/screens';
import { requestPlacing } from '../home/placingRequest';
import { destinationAt, useAddStop } from './useAddStop';

/** What a place is picked for: to drive there, to stop there on the way, or because the car stands there. */
export type PickMode = 'destination' | 'adding' | 'locating';

export function usePicking(mode: PickMode): (place: Place) => void {
  const { push, back, dismissAll } = useScreens();
  const addStop = useAddStop();
  return useCallback(
    place => {
      closeKeyboard();
      if (mode === 'destination') {
        push('/place', { place: JSON.stringify(place) });
      } else if (mode === 'locating') {
        requestPlacing(place);
        dismissAll();
      } else {
        const outcome = addStop(destinationAt(place));
        if (outcome === 'added') back();
        else if (outcome === 'held') dismissAll();
      }
    },
    [mode, addStop, push, back, dismissAll],
  );
}
