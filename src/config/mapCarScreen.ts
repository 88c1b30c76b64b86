import { DRIVER_POI_FILTER, isOneOf } from './mapLabels';
import { type MapStyle, narrowed, withLayers } from './mapStyle';

/** Ways for people on foot, which are left out on the car's screen. */
export const CAR_HIDDEN_WAY_CLASSES = ['path', 'pedestrian'];

/** The least that the makers of car screens ask for, in points of that screen. */
export const CAR_MIN_TEXT_DP = 24;
export const CAR_MIN_ICON_DP = 36;

/** A place's icon in the pack's sprite, in points. */
const POI_ICON_PT = 19;

/**
 * The style for the car's own screen: less of it, and larger. The scale is that of the screen; null leaves places
 * at the sizes that they have on the phone.
 */
export function carMapStyle(style: MapStyle, scale: number | null): MapStyle {
  return withCarPois(withoutFootways(style), scale);
}

export function withoutFootways(style: MapStyle): MapStyle {
  const onWheels = ['!', isOneOf('class', CAR_HIDDEN_WAY_CLASSES)];
  return withLayers(style, layer =>
    ['transportation', 'transportation_name'].includes(layer['source-layer'] ?? '')
      ? narrowed(layer, onWheels)
      : layer,
  );
}

/** Shows only the places that drivers look for. */
export function withCarPois(style: MapStyle, scale: number | null): MapStyle {
  const sizes = scale !== null && {
    'text-size': Math.ceil(CAR_MIN_TEXT_DP / scale),
    'icon-size': Math.ceil((CAR_MIN_ICON_DP / (POI_ICON_PT * scale)) * 100) / 100,
  };
  return withLayers(style, layer =>
    layer['source-layer'] === 'poi'
      ? { ...narrowed(layer, DRIVER_POI_FILTER), layout: { ...layer.layout, ...sizes } }
      : layer,
  );
}
