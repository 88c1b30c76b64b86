import { useSyncExternalStore } from 'react';
import { sensorCapture } from '../../../platform/modules/sensorCapture';

/** Degrees by which the screen's picture is turned on the phone: 0, 90, 180 or 270. */
export function useDisplayRotation(): number {
  return useSyncExternalStore(subscribe, displayRotation, displayRotation);
}

const displayRotation = () => sensorCapture.displayRotation?.() ?? 0;

function subscribe(listener: () => void): () => void {
  const { remove } = sensorCapture.addListener('onDisplayRotation', listener);
  return remove;
}
