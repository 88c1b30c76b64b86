import type { FeatureCollection } from 'geojson';
import { useMemo } from 'react';
import { ENTRANCE_MINZOOM } from '../../../config/mapEntrances';
import { HOUSE_NUMBER_LAYER } from '../../../config/mapLabels';
import { NEAR_NUMBERS_M, nearFilter, nearOpacity } from '../../../config/mapNear';
import type { LatLon } from '../../../nav/geo/frame';
import { MapLayer, MapSource } from '../../../platform/map';
import { LABEL_FONT, type Look } from './MapShapes';

export interface EntranceLayersProps {
  entrances: FeatureCollection | null;
  /** Shows only those around this point; null shows all. */
  near: LatLon | null;
}

/** The doors of houses, with their numbers where they have one. */
export function EntranceLayers({ entrances, near }: EntranceLayersProps) {
  const [dots, badges, numbers] = useMemo(() => entranceLooks(near), [near]);
  if (!entrances) return null;
  return (
    <MapSource id="entrances" data={entrances}>
      <MapLayer layer={dots} above={HOUSE_NUMBER_LAYER} />
      <MapLayer layer={badges} above={HOUSE_NUMBER_LAYER} />
      <MapLayer layer={numbers} above={badges.id} />
    </MapSource>
  );
}

const RING = '#3b4652';
const BADGE = '#1d4f91';

function entranceLooks(near: LatLon | null): Look[] {
  const range = { radiusM: NEAR_NUMBERS_M };
  const opacity = nearOpacity(near, range);
  const isPlain = ['==', ['get', 'r'], ''];
  const plain = nearFilter(near, range, isPlain);
  const numbered = nearFilter(near, range, ['!', isPlain]);
  const growing = (at16: unknown, at19: unknown) => ['interpolate', ['linear'], ['zoom'], 16, at16, 19, at19];
  const byLength = (one: number, two: number, more: number) => [
    'step',
    ['length', ['get', 'r']],
    one,
    2,
    two,
    3,
    more,
  ];
  const disc = (color: string, ring: string, ringWidth: number) => ({
    'circle-color': color,
    'circle-stroke-color': ring,
    'circle-stroke-width': ringWidth,
    'circle-opacity': opacity,
    'circle-stroke-opacity': opacity,
  });
  return [
    {
      id: 'entrance-dots',
      type: 'circle',
      minzoom: ENTRANCE_MINZOOM,
      filter: plain,
      paint: { 'circle-radius': growing(2, 3), ...disc('#ffffff', RING, 1.2) },
    },
    {
      id: 'entrance-badges',
      type: 'circle',
      minzoom: ENTRANCE_MINZOOM,
      filter: numbered,
      paint: {
        'circle-radius': growing(byLength(6.5, 8, 9.5), byLength(8.5, 10, 11.5)),
        ...disc(BADGE, '#ffffff', 1.5),
      },
    },
    {
      id: 'entrance-numbers',
      type: 'symbol',
      minzoom: ENTRANCE_MINZOOM,
      filter: numbered,
      layout: {
        'text-field': ['get', 'r'],
        'text-font': LABEL_FONT,
        'text-size': growing(8, 10.5),
        'text-allow-overlap': true,
        'text-ignore-placement': true,
      },
      paint: { 'text-color': '#ffffff', 'text-opacity': opacity },
    },
  ];
}
