import { useState } from 'react';
import type { Place } from '../../nav/search/place';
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
      places.save(place, kind);
      setChange({ kind, replaced: replaced?.title, before: saved });
      savedLast = place.id;
    },
    remove() {
      places.unsave(place);
      setChange({ kind: null, before: saved });
      savedLast = null;
    },
    undo() {
      if (change) places.restoreSaved(change.before);
      setChange(null);
      savedLast = null;
    },
  };
}
