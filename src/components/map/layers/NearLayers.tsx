import type { FeatureCollection } from 'geojson';
import { useMemo } from 'react';
import { DRIVER_POI_FILTER, HOUSE_NUMBER_LAYER } from '../../../config/mapLabels';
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
}

/** Keeps house numbers and places to the surroundings of a driving car; what drivers look for shows everywhere. */
export function NearLayers({ style, near, houses, pois }: NearLayersProps) {
  const numbers = style.layers.find(({ id, type }) => id === HOUSE_NUMBER_LAYER && type === 'symbol');
  const ownNumbers = useMemo(() => numbers && nearNumbers(numbers), [numbers]);
  const places = useMemo(() => (near && pois ? nearPlaces(style, near) : []), [style, near, pois]);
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

function nearPlaces(style: MapStyle, near: LatLon): Pick<StyleLayer, 'id' | 'filter' | 'paint'>[] {
  const range = { radiusM: NEAR_POIS_M, always: DRIVER_POI_FILTER };
  const opacity = nearOpacity(near, range);
  return style.layers
    .filter(layer => layer.type === 'symbol' && layer['source-layer'] === 'poi')
    .map(({ id, filter }) => ({
      id,
      filter: nearFilter(near, range, filter),
      paint: { 'text-opacity': opacity, 'icon-opacity': opacity },
    }));
}
