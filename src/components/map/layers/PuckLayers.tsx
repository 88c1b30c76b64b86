import { useMemo } from 'react';
import { NOTHING, pointFeatures } from '../../../config/mapFeatures';
import { PUCK } from '../../../config/mapGlyphs';
import type { ShownPosition } from '../../../services/position/shownPosition';
import type { Palette } from '../../../theme/palette';
import { type Look, MapShapes } from './MapShapes';

export interface PuckLayersProps {
  position: ShownPosition | null;
  palette: Palette;
}

/** The other places where the car may be, the fainter the less likely. The dot itself is the map view's. */
export function PuckLayers({ position, palette }: PuckLayersProps) {
  const places = position?.alternatives;
  const data = useMemo(
    () => (places ? pointFeatures(places, ({ weight }) => ({ weight })) : NOTHING),
    [places],
  );
  const looks = useMemo(() => ringLooks(palette), [palette]);
  return <MapShapes id="map-match-alternatives" data={data} looks={looks} />;
}

const BY_WEIGHT = ['interpolate', ['linear'], ['get', 'weight'], 0, 0.35, 0.5, 0.9];

function ringLooks({ bg, puckDoubt, puckEdge }: Palette): Look[] {
  const r = 6;
  const ring = 2;
  return [
    {
      id: 'map-match-alternative-edge',
      type: 'circle',
      paint: {
        'circle-radius': r + ring + PUCK.edge,
        'circle-color': puckEdge,
        'circle-opacity': BY_WEIGHT,
      },
    },
    {
      id: 'map-match-alternative-dot',
      type: 'circle',
      paint: {
        'circle-radius': r,
        'circle-color': bg,
        'circle-opacity': BY_WEIGHT,
        'circle-stroke-color': puckDoubt,
        'circle-stroke-width': ring,
        'circle-stroke-opacity': BY_WEIGHT,
      },
    },
  ];
}
