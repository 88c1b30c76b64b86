import type { FeatureCollection } from 'geojson';
import { useMemo } from 'react';
import { DRIVER_POI_LAYER, HOUSE_NUMBER_LAYER } from '../../../config/mapLabels';
import { NEAR_POIS_M, nearFilter, nearOpacity } from '../../../config/mapNear';
import type { MapStyle, StyleLayer } from '../../../config/mapStyle';
import type { LatLon } from '../../../nav/geo/frame';
import { MapLayer, MapSource } from '../../../platform/map';

export interface NearLayersProps {
  /** The style on the screen, whose labels are narrowed. */
  style: MapStyle;
  /** The point around which they are; null shows all of them. */
  near: LatLon | null;
  /** House numbers in place of the style's own. */
  houses: FeatureCollection | null;
  /** Whether places are narrowed too. */
  pois: boolean;
  zoom: number;
}

/** Places are narrowed by so many levels before they show, so that none is seen to go. */
const ZOOM_AHEAD = 0.25;

/** Keeps house numbers and places to the surroundings of a driving car; what drivers look for shows everywhere. */
export function NearLayers({ style, near, houses, pois, zoom }: NearLayersProps) {
  const numbers = style.layers.find(({ id, type }) => id === HOUSE_NUMBER_LAYER && type === 'symbol');
  const ownNumbers = useMemo(() => numbers && nearNumbers(numbers), [numbers]);
  const level = Math.floor(zoom + ZOOM_AHEAD);
  const places = useMemo(
    () => (near && pois ? nearPlaces(style, near, level) : []),
    [style, near, pois, level],
  );
  return (
    <>
      {ownNumbers && houses ? (
        <>
          <MapLayer layer={HIDDEN_NUMBERS} />
          <MapSource id="near-housenumbers" data={houses}>
            <MapLayer layer={ownNumbers} above={HOUSE_NUMBER_LAYER} />
          </MapSource>
        </>
      ) : null}
      {places.map(layer => (
        <MapLayer key={layer.id} layer={layer} />
      ))}
    </>
  );
}

// A declared layer with the id of one of the style's changes that one.
const HIDDEN_NUMBERS = { id: HOUSE_NUMBER_LAYER, layout: { visibility: 'none' } };

/** House numbers that look like the style's, but fade with the distance. */
function nearNumbers({ type, minzoom, layout, paint }: StyleLayer): object {
  return {
    id: 'near-housenumber',
    type,
    ...(minzoom !== undefined && { minzoom }),
    layout: { ...layout, 'text-field': ['get', 'n'] },
    paint: { ...paint, 'text-opacity': ['get', 'o'] },
  };
}

/** Each change has the map read its places anew: those that don't show at this level are left alone. */
function nearPlaces(
  style: MapStyle,
  near: LatLon,
  level: number,
): Pick<StyleLayer, 'id' | 'filter' | 'paint'>[] {
  const opacity = nearOpacity(near, NEAR_POIS_M);
  return style.layers
    .filter(({ type, 'source-layer': kind }) => type === 'symbol' && kind === 'poi')
    .filter(({ id, minzoom = 0 }) => id !== DRIVER_POI_LAYER && minzoom <= level)
    .map(({ id, filter }) => ({
      id,
      filter: nearFilter(near, NEAR_POIS_M, filter),
      paint: { 'text-opacity': opacity, 'icon-opacity': opacity },
    }));
}
