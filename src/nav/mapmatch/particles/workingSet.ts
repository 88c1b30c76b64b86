import { findClusters } from './clusters';
import type { FilterState } from './filterState';

/** More places than this are not worth their memory. */
const PLACES = 5;

/** Keeps the tiles under the likely places in memory while others come and go. */
export function updateWorkingSet(s: FilterState): void {
  s.due.tilesChosen(s.car.distanceM);
  const tiles = new Set<number>();
  for (const { e, n, spreadM } of findClusters(s).slice(0, PLACES)) {
    for (const tile of s.graph.tilesAround(e, n, 3 * spreadM + s.config.workingSetMarginM)) tiles.add(tile);
  }
  s.graph.pin(tiles);
}
