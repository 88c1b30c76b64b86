import type { MapCameraProps, MapLayerProps, MapLogEntry, MapSourceProps, MapViewProps } from './map';

export type * from './map';

/** A test that needs more of the map than its declarations runs in a browser. */
export const MapView = ({ children }: MapViewProps) => <>{children}</>;
export const MapCamera = (_props: MapCameraProps) => null;
export const MapSource = ({ children }: MapSourceProps) => <>{children}</>;
export const MapLayer = (_props: MapLayerProps) => <></>;

let handle: ((entry: MapLogEntry) => boolean) | null = null;

export function onMapLog(handler: (entry: MapLogEntry) => boolean): void {
  handle = handler;
}

export const fake = {
  /** Raises a log entry; true when it was handled. */
  log: (entry: MapLogEntry): boolean => handle?.(entry) ?? false,
  reset(): void {
    handle = null;
  },
};
