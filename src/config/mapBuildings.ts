import type { MapStyle } from './mapStyle';

/** Where buildings rise in 3-D: everywhere, on the phone but not on the car's screen, or nowhere. */
export type Buildings3d = 'on' | 'phone' | 'off';

export function raisesBuildings(buildings3d: Buildings3d, onCarScreen: boolean): boolean {
  return buildings3d === 'on' || (buildings3d === 'phone' && !onCarScreen);
}

export function withFlatBuildings(style: MapStyle): MapStyle {
  return {
    ...style,
    layers: style.layers.flatMap(layer => {
      if (layer['source-layer'] !== 'building') return [layer];
      if (layer.type === 'fill-extrusion') return [];
      if (layer.type !== 'fill' || layer.maxzoom === undefined) return [layer];
      // The flat buildings end where the raised ones would have taken over.
      const { maxzoom: _, ...everyZoom } = layer;
      return [everyZoom];
    }),
  };
}
