import type { Map as MapLibreMap, MapMouseEvent } from 'maplibre-gl';
import type { Unsubscribe } from '../emitter';
import { watchHolds } from '../holding';
import { afterListening } from '../listening';
import type { Feature, MapPress } from './types';

const LONG_PRESS_MS = 500;
/** Who taps again within this time zooms in, and wants nothing of what lies there. */
const DOUBLE_TAP_MS = 300;
/** A finger is this much wider than the point it reports. */
const FINGER_PT = 16;

export interface PressListeners {
  onPress?(press: MapPress): void;
  onLongPress?(press: MapPress): void;
}

/** A source whose features take presses. */
export interface Pressable {
  layers(): string[];
  onPress(features: Feature[], press: MapPress): boolean;
}

/** Tells presses from long presses, and offers each press to the features under it before the map. */
export function listenForPresses(
  map: MapLibreMap,
  pressables: ReadonlySet<Pressable>,
  listeners: () => PressListeners,
): void {
  const canvas = map.getCanvasContainer();
  const holds = watchHolds(LONG_PRESS_MS, canvas.ownerDocument.defaultView!);
  let wasLong = false;
  let stopWaiting: Unsubscribe | null = null;
  let isSecond = false;

  const pressAt = (event: MouseEvent): MapPress => {
    const box = canvas.getBoundingClientRect();
    const x = event.clientX - box.left;
    const y = event.clientY - box.top;
    const { lat, lng } = map.unproject([x, y]);
    return { lat, lon: lng, x, y };
  };
  const longPress = (event: MouseEvent) => {
    holds.forget();
    wasLong = true;
    listeners().onLongPress?.(pressAt(event));
  };

  canvas.addEventListener('pointerdown', event => {
    if (!event.isPrimary) return holds.forget();
    wasLong = false;
    isSecond = stopWaiting !== null;
    stopWaiting?.();
    stopWaiting = null;
    if (event.button === 0) holds.down(event, () => longPress(event));
  });
  canvas.addEventListener('pointermove', holds.move);
  canvas.addEventListener('pointerup', holds.up);
  canvas.addEventListener('pointercancel', holds.forget);
  canvas.addEventListener('contextmenu', event => {
    // The right mouse button; a finger's own menu comes after its long press was told.
    event.preventDefault();
    if (!wasLong) longPress(event);
  });

  map.on('click', event => {
    if (wasLong || isSecond) return;
    const press = pressAt(event.originalEvent);
    const under = [...pressables].reverse().flatMap(pressable => {
      const features = featuresUnder(map, event, pressable.layers());
      return features.length > 0 ? [() => pressable.onPress(features, press)] : [];
    });
    const tell = () => {
      stopWaiting = null;
      if (!under.some(isTaken => isTaken())) listeners().onPress?.(press);
    };
    if (under.length === 0) tell();
    else stopWaiting = afterListening(DOUBLE_TAP_MS, tell);
  });
}

function featuresUnder(map: MapLibreMap, { point: { x, y } }: MapMouseEvent, layers: string[]): Feature[] {
  const exact = renderedFeatures(map, [x, y], layers);
  if (exact.length > 0) return exact;
  return renderedFeatures(map, [x - FINGER_PT, y - FINGER_PT, x + FINGER_PT, y + FINGER_PT], layers);
}

/** What these layers draw at a point or in a box, the topmost first. */
export function renderedFeatures(map: MapLibreMap, at: number[], layers: string[]): Feature[] {
  // While the browser has taken the graphics away there is no style.
  const known = map.style ? layers.filter(id => map.getLayer(id)) : [];
  if (known.length === 0) return [];
  const [x1, y1, x2 = x1, y2 = y1] = at;
  const found =
    at.length === 2
      ? map.queryRenderedFeatures([x1, y1], { layers: known })
      : map.queryRenderedFeatures(
          [
            [x1, y1],
            [x2, y2],
          ],
          { layers: known },
        );
  return found.map(({ id, properties, geometry }) => ({ type: 'Feature', id, properties, geometry }));
}
