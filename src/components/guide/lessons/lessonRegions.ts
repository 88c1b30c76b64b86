/*
 * Turns the installed maps and the catalog into a short list for the lesson, falling back to
 * translated examples when fewer than two regions are known.
 */
import type { Language } from '../../../i18n/languages';
import type { Translate } from '../../../i18n/provider';
import type { MapPacksState } from '../../../services/offline-map/mapPackStore';
import { bytesOf } from '../../map/regionRows';

/** A region as the lesson lists it. */
export interface LessonRegion {
  id: string;
  name: string;
  /** Bytes. */
  size?: number;
  /**
   * Missing, like `size`, on the example regions.
   */
  osmDate?: string;
}

const WHOLE_COUNTRY = 'ukraine';
const LESSON_REGION_LIMIT = 5;

/** For as long as the app knows no regions to choose from. */
const EXAMPLE_REGIONS = [
  [WHOLE_COUNTRY, 'mapsUkraine'],
  ['kyiv', 'mapsKyiv'],
  ['lviv', 'mapsLviv'],
  ['odesa', 'mapsOdesa'],
] as const;

/** The driver's own regions and those on offer. */
export function lessonRegions(
  { installed, catalog }: Pick<MapPacksState, 'installed' | 'catalog'>,
  { t, language }: { t: Translate; language: Language },
): LessonRegion[] {
  // Installed regions are left out so that none is listed twice. Without a catalog this is empty,
  // so `catalog!` below is never reached.
  const offered = catalog?.regions.filter(({ region }) => !installed.regions[region]) ?? [];
  const known = [
    ...Object.values(installed.regions),
    ...offered.map(region => ({ ...region, osm_date: catalog!.osm_date })),
  ];
  if (known.length < 2) return EXAMPLE_REGIONS.map(([id, name]) => ({ id, name: t(name) }));
  // The cut comes before the sort: installed regions stand first in `known` and so take their
  // places ahead of those on offer.
  return known
    .slice(0, LESSON_REGION_LIMIT)
    .map(region => ({
      id: region.region,
      name: region.name[language],
      size: bytesOf(region),
      osmDate: region.osm_date,
    }))
    .sort(
      (a, b) =>
        Number(b.id === WHOLE_COUNTRY) - Number(a.id === WHOLE_COUNTRY) ||
        a.name.localeCompare(b.name, language),
    );
}
