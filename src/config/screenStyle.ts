import { useMemo } from 'react';
import type { Scheme } from '../theme/palette';
import { useCarSprite, withCarSprite } from './carSprite';
import { raisesBuildings, withFlatBuildings } from './mapBuildings';
import { carMapStyle } from './mapCarScreen';
import { withFewerLayers } from './mapFewerLayers';
import { withPlacesApart } from './mapNear';
import { useMapPreferences } from './mapPreferences';
import type { MapStyle } from './mapStyle';
import { useMapStyle } from './packStyle';

export interface CarScreen {
  scale: number;
  /** Whether places are as large as the makers of car screens ask. */
  guidelineSizes: boolean;
}

/** The style of the map on one screen, the phone's own unless told otherwise; null where there is no map. */
export function useScreenStyle(scheme: Scheme, carScreen?: CarScreen): MapStyle | null {
  const finished = useMapStyle(scheme);
  const sprite = useCarSprite();
  const { buildings3d } = useMapPreferences();
  const isCar = carScreen !== undefined;
  const scale = carScreen?.guidelineSizes ? carScreen.scale : null;
  const isFlat = !raisesBuildings(buildings3d, isCar);
  return useMemo(() => {
    if (!finished) return null;
    const fitting = isCar ? carMapStyle(finished, scale) : withPlacesApart(finished);
    return withCarSprite(withFewerLayers(isFlat ? withFlatBuildings(fitting) : fitting), sprite);
  }, [finished, isCar, scale, isFlat, sprite]);
}
