import { useMemo } from 'react';
import { NOTHING } from '../../../config/mapFeatures';
import { MAP_CAR } from '../../../config/mapGlyphs';
import { type CarPose, carFeatures } from '../../../config/mapParkedCar';
import { pixelRatio } from '../../../platform/display';
import type { Scheme } from '../../../theme/palette';
import { type Look, MapShapes } from './MapShapes';

export interface ParkedCarLayersProps {
  car: CarPose | null;
  scheme: Scheme;
  /** The map's, as it is now. */
  zoom: number;
}

/** The car where it stands, seen from above. */
export function ParkedCarLayers({ car, scheme, zoom }: ParkedCarLayersProps) {
  const data = useMemo(() => (car ? carFeatures(car, zoom, pixelRatio()) : NOTHING), [car, zoom]);
  return <MapShapes id="parked-car" data={data} looks={LOOKS[scheme]} />;
}

const LOOKS: Record<Scheme, Look[]> = { light: [lookOf('light')], dark: [lookOf('dark')] };

function lookOf(scheme: Scheme): Look {
  return {
    id: 'parked-car-icon',
    type: 'symbol',
    layout: {
      'icon-image': ['concat', `${MAP_CAR.sprite}:${MAP_CAR.image[scheme]}`, ['get', 'image']],
      'icon-size': ['get', 'size'],
      'icon-rotate': ['get', 'deg'],
      'icon-rotation-alignment': 'map',
      'icon-pitch-alignment': 'viewport',
      'icon-allow-overlap': true,
      'icon-ignore-placement': true,
    },
  };
}
