import { type LngLat, type Map as MapLibreMap, MercatorCoordinate } from 'maplibre-gl';
import type { CameraMove, LatLon, MapRegion } from './types';

/** The place in the middle of the view. MapLibre's own centre moves with the padding. */
export function middleOf(map: MapLibreMap): LatLon {
  // Behind another screen the page has no size for the map, but the map keeps its last one.
  const { width, height } = map.transform;
  const { lat, lng } = map.unproject([width / 2, height / 2]);
  return { lat, lon: lng };
}

export function regionOf(map: MapLibreMap, byUser: boolean): MapRegion {
  const bounds = map.getBounds();
  return {
    center: middleOf(map),
    zoom: map.getZoom(),
    bearing: map.getBearing(),
    pitch: map.getPitch(),
    bounds: [bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()],
    byUser,
  };
}

const NO_PADDING = { top: 0, bottom: 0, left: 0, right: 0 };

/**
 * A move's target in MapLibre's words. Padding serves one move only: a place without it goes to the view's middle. A
 * move without a place turns and zooms about the one that the camera looks at, so that a followed car stays in view.
 */
export function targetOf(map: MapLibreMap, { center, zoom, bearing, pitch, padding }: CameraMove) {
  const look = {
    zoom: zoom ?? map.getZoom(),
    bearing: bearing ?? map.getBearing(),
    pitch: pitch ?? map.getPitch(),
  };
  if (!padding && (!center || (bearing === undefined && pitch === undefined))) {
    return {
      ...look,
      center: center ? shifted(map, center, look.zoom) : map.getCenter(),
      padding: map.getPadding(),
    };
  }
  const { lat, lon } = center ?? middleOf(map);
  return { ...look, center: [lon, lat] as [number, number], padding: padding ?? NO_PADDING };
}

/**
 * MapLibre's centre with this place in the view's middle, and the padding as it is: a tilted map would leap nearer
 * without it.
 */
function shifted(map: MapLibreMap, middle: LatLon, zoom: number): LngLat {
  const before = middleOf(map);
  const from = MercatorCoordinate.fromLngLat([before.lon, before.lat]);
  const to = MercatorCoordinate.fromLngLat([middle.lon, middle.lat]);
  const center = MercatorCoordinate.fromLngLat(map.getCenter());
  const scale = 2 ** (map.getZoom() - zoom);
  return new MercatorCoordinate(
    to.x + scale * (center.x - from.x),
    to.y + scale * (center.y - from.y),
  ).toLngLat();
}
