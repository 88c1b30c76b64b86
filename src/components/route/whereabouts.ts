import type { Language } from '../../i18n/languages';
import { cardinal, formatDistance, toDegrees } from '../../i18n/measures';
import type { LatLon } from '../../nav/geo/frame';
import { bearingRad, haversineM } from '../../nav/geo/geodesy';
import type { Bounds } from '../../providers/places';
import { usePosition } from '../../providers/position';
import { type InstalledRegion, installedRegion } from '../../services/offline-map/installedMaps';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import type { ShownPosition } from '../../services/position/shownPosition';

const KYIV: LatLon = { lat: 50.45, lon: 30.52 };

export interface Whereabouts {
  position: ShownPosition | null;
  /** The one whose map and search are in use. */
  region: InstalledRegion | undefined;
  /** Where distances are told from: the position, while there is none the middle of the region. */
  origin: LatLon;
}

export function useWhereabouts(): Whereabouts {
  const { installed } = useMapPacks();
  const region = installedRegion(installed, installed.active);
  const position = usePosition();
  return { position, region, origin: position ?? (region ? middleOf(region.bounds) : KYIV) };
}

function middleOf([west, south, east, north]: Bounds): LatLon {
  return { lat: (south + north) / 2, lon: (west + east) / 2 };
}

/** How far away a place lies, and in which direction. */
export function wayTo(place: LatLon, origin: LatLon, language: Language): string {
  const degrees = toDegrees(bearingRad(origin, place));
  return `${formatDistance(haversineM(origin, place), language)} · ${cardinal(degrees, language)}`;
}
