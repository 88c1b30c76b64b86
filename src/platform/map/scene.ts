import type { Map as MapLibreMap, StyleSpecification } from 'maplibre-gl';
import type { Unsubscribe } from '../emitter';
import { PlatformError } from '../errors';
import { showProblem } from '../problem';
import { createFollower, type Follower, type FollowStep } from './follower';
import { toFileStore } from './localFiles';
import { logMap } from './log';
import { regionOf } from './mapRegion';
import { createOverlays, type Overlays } from './overlays';
import { listenForPresses, type Pressable, type PressListeners } from './presses';
import { SteppedMap } from './steppedMap';
import type { MapRegion } from './types';

export interface SceneListeners extends PressListeners {
  onStyleLoaded?(): void;
  /** The browser took the map's graphics and doesn't give them back: only another map view can draw again. */
  onGraphicsGone?(): void;
  onRegionChanging?(region: MapRegion): void;
  onRegionChanged?(region: MapRegion): void;
}

/** One map on the screen, with what the components around it share. */
export interface Scene {
  map: MapLibreMap;
  overlays: Overlays;
  follower: Follower;
  pressables: Set<Pressable>;
  /** Called when the user takes the camera from the puck. */
  onTrackingEnded: { current?: () => void };
  remove(): void;
}

/** A drive is one long movement: it is told as moving and as finished this often. */
const FOLLOW_MOVING_MS = 100;
const FOLLOW_FINISHED_MS = 1000;

/** Graphics that are away for longer may not come back. */
const GRAPHICS_RETURN_MS = 3000;

/** Throws "unavailable" when the browser gives the page no WebGL. */
export function createScene(
  container: HTMLElement,
  style: StyleSpecification,
  listeners: () => SceneListeners,
): Scene {
  const map = openMap(container);
  const onTrackingEnded: Scene['onTrackingEnded'] = {};
  const pressables = new Set<Pressable>();
  const follower = createFollower(map, () => onTrackingEnded.current?.());
  const overlays = createOverlays(map, style, () => listeners().onStyleLoaded?.());
  map.on('error', ({ error }) => logMap('error', error.message));
  map.on('styleimagemissing', ({ id }) =>
    logMap('warning', `the style names an image "${id}" that no sprite has`),
  );
  listenForPresses(map, pressables, listeners);
  tellRegion(map, listeners);
  const resizes = followSize(map, follower);
  const stopWatching = watchGraphics(map, overlays, () => listeners().onGraphicsGone?.());

  return {
    map,
    overlays,
    follower,
    pressables,
    onTrackingEnded,
    remove() {
      stopWatching();
      resizes.disconnect();
      follower.remove();
      map.remove();
    },
  };
}

function openMap(container: HTMLElement): SteppedMap {
  let map: SteppedMap;
  try {
    map = new SteppedMap({
      container,
      attributionControl: false,
      boxZoom: false,
      dragRotate: false,
      pitchWithRotate: false,
      touchPitch: false,
      trackResize: false,
      renderWorldCopies: false,
      transformRequest: toFileStore,
      // Takes a phone a third of a second at the start; the app's style is its own.
      validateStyle: __DEV__,
    });
  } catch (error) {
    throw new PlatformError('unavailable', `no map: ${error}`);
  }
  map.touchZoomRotate.disableRotation();
  map.keyboard.disableRotation();
  layOut(map);
  // For whoever looks at the map from outside the app: the browser's console, the tests.
  return Object.assign(container, { map }).map;
}

/**
 * Phones take the graphics away from pages behind others, and a crashed driver does so in front too. Most give them back
 * by themselves, some only to a new map, and none after several crashes.
 */
function watchGraphics(map: MapLibreMap, overlays: Overlays, onGone: () => void): Unsubscribe {
  const container = map.getContainer();
  const page = container.ownerDocument;
  const { style } = map.getCanvas();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let withdraw: Unsubscribe | null = null;
  const look = () => {
    timer = setTimeout(look, GRAPHICS_RETURN_MS);
    if (page.hidden) return;
    if (givesGraphics(page)) onGone();
    else withdraw ??= showProblem('graphics', container);
  };
  map.on('webglcontextlost', () => {
    logMap('warning', 'the browser took the graphics away');
    // Browsers fill it with white, which dazzles at night; behind it is the map's own ground.
    style.opacity = '0';
    overlays.setGraphics(false);
    timer = setTimeout(look, GRAPHICS_RETURN_MS);
  });
  map.on('webglcontextrestored', () => {
    clearTimeout(timer);
    withdraw?.();
    withdraw = null;
    style.opacity = '';
    overlays.setGraphics(true);
  });
  return () => {
    clearTimeout(timer);
    withdraw?.();
  };
}

function givesGraphics(page: Document): boolean {
  const graphics = page.createElement('canvas').getContext('webgl2');
  if (!graphics || graphics.isContextLost()) return false;
  // Browsers keep only a few of them.
  graphics.getExtension('WEBGL_lose_context')?.loseContext();
  return true;
}

/** What MapLibre's style sheet would say of the few elements in use. */
function layOut(map: MapLibreMap): void {
  // iPhones know only the second name.
  const unselectable = { userSelect: 'none', webkitUserSelect: 'none' };
  Object.assign(map.getContainer().style, { overflow: 'hidden', ...unselectable });
  Object.assign(map.getCanvas().style, { position: 'absolute', left: '0', top: '0', touchAction: 'none' });
}

/**
 * Behind another screen the page gives the map no size: it keeps its last one. Whoever moves it goes by that, since the page
 * would have to be laid out in the middle of a frame to tell.
 */
function followSize(map: SteppedMap, follower: Follower): ResizeObserver {
  const container = map.getContainer();
  const sizeNow = () => [container.clientWidth, container.clientHeight];
  let size = sizeNow();
  map.isCovered = size.includes(0);
  const observer = new ResizeObserver(() => {
    const next = sizeNow();
    map.isCovered = next.includes(0);
    if (map.isCovered) return;
    follower.wake();
    if (String(next) === String(size)) return;
    size = next;
    map.resize();
    // Resizing clears the picture; waiting for the next frame would let it flash.
    map.redraw();
  });
  observer.observe(container);
  return observer;
}

function tellRegion(map: MapLibreMap, listeners: () => SceneListeners): void {
  let movingToldMs = 0;
  let finishedToldMs = 0;
  map.on('move', (event: { originalEvent?: unknown } & FollowStep) => {
    const now = performance.now();
    if (event.following && now - movingToldMs < FOLLOW_MOVING_MS) return;
    movingToldMs = now;
    listeners().onRegionChanging?.(regionOf(map, event.originalEvent !== undefined));
  });
  map.on('moveend', (event: { originalEvent?: unknown } & FollowStep) => {
    const now = performance.now();
    if (event.following && now - finishedToldMs < FOLLOW_FINISHED_MS) return;
    finishedToldMs = now;
    listeners().onRegionChanged?.(regionOf(map, event.originalEvent !== undefined));
  });
}
