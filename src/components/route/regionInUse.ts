import { useEffect, useMemo } from 'react';
import type { Language } from '../../i18n/languages';
import { type Translate, useT } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import type { SearchIndex } from '../../nav/search/searchIndex';
import type { Steps } from '../../nav/search/steps';
import type { Unsubscribe } from '../../platform/emitter';
import { type Bounds, inBounds } from '../../providers/places';
import { destinations } from '../../services/navigation/destinations';
import { installedRegion } from '../../services/offline-map/installedMaps';
import { activeSearchIndex, useMapPacks } from '../../services/offline-map/offlineMaps';
import { pointPlace, resultPlace, type Searchable } from './placeSearch';
import { runInTurns } from './turns';

/** All that can be found in the region in use. */
export interface SearchRegion extends Searchable {
  bounds: Bounds | null;
  name: string | null;
}

/** Looks for its file when the maps change: at each letter or position that would take longer than drawing it. */
export function useSearchIndex(): SearchIndex | null {
  const { installed } = useMapPacks();
  return useMemo(() => activeSearchIndex(installed), [installed]);
}

/** When a screen has come in. */
const READY_AFTER_MS = 500;
/** No finger notices. */
const READY_PACE = { busyMs: 4, pauseMs: 16 };

/** Gets an index ready for the first letter while nothing is typed yet. */
export function useReadyIndex(index: SearchIndex | null): void {
  useEffect(() => {
    if (!index) return;
    let stop: Unsubscribe | undefined;
    const timer = setTimeout(() => {
      stop = runInTurns(gettingReady(index), READY_PACE, () => {});
    }, READY_AFTER_MS);
    return () => {
      clearTimeout(timer);
      stop?.();
    };
  }, [index]);
}

function* gettingReady(index: SearchIndex): Steps {
  try {
    yield* index.getReady();
  } catch {
    // The search itself tells of a damaged file.
  }
}

/** The same object until the region, its release or the language is another one. */
export function useSearchRegion(): SearchRegion {
  const { language, t } = useT();
  const { installed } = useMapPacks();
  const index = useSearchIndex();
  const region = installedRegion(installed, installed.active);
  return useMemo(() => {
    const bounds = region?.bounds ?? null;
    return {
      index,
      bounds,
      name: region?.name[language] ?? null,
      cities: citiesOf(index, bounds, { language, t }),
      pointAt: text => pointPlace(text, { index, bounds, language, t }),
    };
  }, [index, region, language, t]);
}

/** The large towns of the search file; without one the cities that the app knows by itself. */
export function citiesOf(
  index: Pick<SearchIndex, 'majorSettlements'> | null,
  bounds: Bounds | null,
  { language, t }: { language: Language; t: Translate },
): Place[] {
  try {
    if (index) return index.majorSettlements().map(result => resultPlace(result, language, t));
  } catch (error) {
    console.warn(`major settlements: ${(error as Error).message}`);
  }
  return destinations
    .filter(city => inBounds(bounds, city))
    .map(({ id, name, lat, lon }) => ({ id, title: name[language], detail: null, lat, lon }));
}
