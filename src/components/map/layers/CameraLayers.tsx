import { useMemo } from 'react';
import { pointFeatures } from '../../../config/mapFeatures';
import { MAP_CAR } from '../../../config/mapGlyphs';
import type { SpeedCamera } from '../../../nav/speed/speedAhead';
import { type Look, MapShapes } from './MapShapes';

export interface CameraLayersProps {
  cameras: readonly SpeedCamera[] | null;
  /** The camera that the driver is being warned about. */
  aheadId?: number;
}

/** A badge at every speed camera; the one ahead is larger and lies over its neighbours. */
export function CameraLayers({ cameras, aheadId }: CameraLayersProps) {
  // There may be thousands, so the one ahead is told to the layer and not to them.
  const data = useMemo(() => pointFeatures(cameras ?? [], ({ id }) => ({ id })), [cameras]);
  const looks = useMemo(() => [badge(aheadId)], [aheadId]);
  return cameras?.length ? <MapShapes id="speed-cameras" data={data} looks={looks} /> : null;
}

function badge(aheadId = -1): Look {
  const isAhead = ['==', ['get', 'id'], aheadId];
  const size = (ahead: number, other: number) => ['case', isAhead, ahead, other];
  return {
    id: 'speed-camera-badge',
    type: 'symbol',
    minzoom: 13,
    layout: {
      'icon-image': `${MAP_CAR.sprite}:map-camera`,
      'icon-size': ['interpolate', ['linear'], ['zoom'], 13, size(0.8, 0.55), 17, size(1, 0.8)],
      'icon-allow-overlap': true,
      'icon-ignore-placement': true,
      'symbol-sort-key': ['case', isAhead, 1, 0],
      'icon-rotation-alignment': 'viewport',
      'icon-pitch-alignment': 'viewport',
    },
  };
}
