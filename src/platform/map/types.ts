import type { Feature, FeatureCollection } from 'geojson';

export type { Feature, FeatureCollection };

/** Degrees. */
export interface LatLon {
  lat: number;
  lon: number;
}

/** Degrees. */
export type Bounds = [west: number, south: number, east: number, north: number];

/** Where the map looks; the centre is the place in the middle of the view. */
export interface MapRegion {
  center?: LatLon;
  zoom?: number;
  bearing?: number;
  pitch?: number;
  bounds?: Bounds;
  /** The user's fingers moved it, not the app. */
  byUser: boolean;
}

export interface MapPress extends LatLon {
  /** Points from the view's corner. */
  x: number;
  y: number;
}

export interface MapViewHandle {
  center(): Promise<LatLon>;
  zoom(): Promise<number>;
  toMap(x: number, y: number): Promise<LatLon>;
  /** What is drawn at a point or in a box, the topmost first. */
  renderedFeatures(
    at: [x: number, y: number] | [x1: number, y1: number, x2: number, y2: number],
    layers: string[],
  ): Promise<Feature[]>;
  /** "app": the map draws the puck where it is fed. The anchor is its place in the view while the camera follows, 0 to 1. */
  setUserLocationSource(
    source: 'app' | 'device',
    anchor: { x: number; y: number },
    puckStyle?: string,
  ): Promise<void>;
  /** The car will be at this place `leadMs` later; `courseDeg` and `halfDeg` may be NaN. The flags are `FEED_FLAG_…`. */
  feedUserLocation(
    lat: number,
    lon: number,
    courseDeg: number,
    speedMps: number,
    accuracyM: number,
    leadMs: number,
    flags: number,
    halfDeg: number,
  ): void;
}

/** The puck jumps to the place instead of gliding there. */
export const FEED_FLAG_SNAP = 1;
/** The place is in doubt. */
export const FEED_FLAG_DOUBT = 2;
/** Something else stands for the puck, such as the parked car. */
export const FEED_FLAG_HIDDEN = 4;

/** What isn't given stays as it is. */
export interface CameraMove {
  center?: LatLon;
  zoom?: number;
  bearing?: number;
  pitch?: number;
  durationMs?: number;
  /** Points kept free at the edges: the centre goes to the middle of the rest. */
  padding?: { top: number; bottom: number; left: number; right: number };
}

export interface MapCameraHandle {
  ease(to: CameraMove): void;
  jump(to: CameraMove): void;
  /** Like `ease`, after ending the move under way. */
  stop(to: CameraMove): void;
}

export interface Tracking {
  /** With the map turned to the puck's course, or left as it is. */
  mode: 'plain' | 'course';
  zoom?: number;
  pitch?: number;
  bearing?: number;
  durationMs?: number;
}
