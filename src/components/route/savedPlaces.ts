import { useState } from 'react';
import { appStrings } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import { showAlert } from '../../platform/dialogs';
import { PlatformError } from '../../platform/errors';
import type { IconName } from '../../platform/symbolIcon';
import { places, type SavedKind, type SavedPlace, usePlaces } from '../../providers/places';

export const SAVED_ICON: Record<SavedKind, IconName> = { home: 'home', work: 'work', favorite: 'star' };

let savedLast: string | null = null;

/** The id of the place that was saved last, once: so that a list can show it. */
export function takeSavedLast(): string | null {
  const id = savedLast;
  savedLast = null;
  return id;
}

export interface SaveChange {
  /** Null: the place was removed. */
  kind: SavedKind | null;
  /** The title of the home or work that had to make room. */
  replaced?: string;
  /** All saved places as they were. */
  before: readonly SavedPlace[];
}

/** Changes the driver's places. False: the phone has no room for that, and the driver has been told. */
export function changePlaces(change: () => void): boolean {
  try {
    change();
    return true;
  } catch (error) {
    if (!(error instanceof PlatformError) || error.kind !== 'space') throw error;
    const { t } = appStrings();
    showAlert(t('placesNotKept'), t('placesNoSpace'), undefined, { cancelable: true });
    return false;
  }
}

/** Saves one place, removes it, and takes the last of these steps back. */
export function useSaving(place: Place) {
  const { saved } = usePlaces();
  const [change, setChange] = useState<SaveChange | null>(null);
  return {
    entry: places.savedAt(place),
    change,
    save(kind: SavedKind) {
      const own = places.savedAt(place);
      const replaced =
        kind === 'favorite' ? undefined : saved.find(other => other.kind === kind && other !== own);
      if (!changePlaces(() => places.save(place, kind))) return;
      setChange({ kind, replaced: replaced?.title, before: saved });
      savedLast = place.id;
    },
    remove() {
      if (!changePlaces(() => places.unsave(place))) return;
      setChange({ kind: null, before: saved });
      savedLast = null;
    },
    undo() {
      if (change && !changePlaces(() => places.restoreSaved(change.before))) return;
      setChange(null);
      savedLast = null;
    },
  };
}
