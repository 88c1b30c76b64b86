import type { FeatureCollection, Point } from 'geojson';
import { useMemo } from 'react';
import { ENTRANCE_MINZOOM } from '../../../config/mapEntrances';
import { HOUSE_NUMBER_LAYER } from '../../../config/mapLabels';
import { nearPoints } from '../../../config/mapNear';
import type { LatLon } from '../../../nav/geo/frame';
import { MapLayer, MapSource } from '../../../platform/map';
import { LABEL_FONT, type Look } from './MapShapes';

export interface EntranceLayersProps {
  entrances: FeatureCollection<Point> | null;
  /** Shows only those around this point; null shows all. */
  near: LatLon | null;
}

/** The doors of houses, with their numbers where they have one. */
export function EntranceLayers({ entrances, near }: EntranceLayersProps) {
  const shown = useMemo(() => entrances && nearPoints(entrances, near), [entrances, near]);
  if (!shown) return null;
  return (
    <MapSource id="entrances" data={shown}>
      <MapLayer layer={DOTS} above={HOUSE_NUMBER_LAYER} />
      <MapLayer layer={BADGES} above={HOUSE_NUMBER_LAYER} />
      <MapLayer layer={NUMBERS} above={BADGES.id} />
    </MapSource>
  );
}

const RING = '#3b4652';
const BADGE = '#1d4f91';

const IS_PLAIN = ['==', ['get', 'r'], ''];
const IS_NUMBERED = ['!', IS_PLAIN];
const OPACITY = ['get', 'o'];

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
  'circle-opacity': OPACITY,
  'circle-stroke-opacity': OPACITY,
});

const DOTS: Look = {
  id: 'entrance-dots',
  type: 'circle',
  minzoom: ENTRANCE_MINZOOM,
  filter: IS_PLAIN,
  paint: { 'circle-radius': growing(2, 3), ...disc('#ffffff', RING, 1.2) },
};
const BADGES: Look = {
  id: 'entrance-badges',
  type: 'circle',
  minzoom: ENTRANCE_MINZOOM,
  filter: IS_NUMBERED,
  paint: {
    'circle-radius': growing(byLength(6.5, 8, 9.5), byLength(8.5, 10, 11.5)),
    ...disc(BADGE, '#ffffff', 1.5),
  },
};
const NUMBERS: Look = {
  id: 'entrance-numbers',
  type: 'symbol',
  minzoom: ENTRANCE_MINZOOM,
  filter: IS_NUMBERED,
  layout: {
    'text-field': ['get', 'r'],
    'text-font': LABEL_FONT,
    'text-size': growing(8, 10.5),
    'text-allow-overlap': true,
    'text-ignore-placement': true,
  },
  paint: { 'text-color': '#ffffff', 'text-opacity': OPACITY },
};
