/*
 * Puts a MapLibre map into a React Native view and lets child components declare what lies on it.
 * MapView creates the scene in a layout effect and hands it down through a context; the camera,
 * source and layer components reach its follower, overlays and pressables from their effects.
 * Children mount only once the scene exists. Layers inside a source find it through a second
 * context and put their ids into its shared set, which the source's press entry reads back.
 */
import type { LayerSpecification, StyleSpecification } from 'maplibre-gl';
import {
  createContext,
  type ReactNode,
  type Ref,
  useContext,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { StyleSheet, View, type ViewProps } from 'react-native';
import { PlatformError } from './errors';
import { logMap } from './map/log';
import { middleOf, targetOf } from './map/mapRegion';
import { renderedFeatures } from './map/presses';
import { createScene, type Scene, type SceneListeners } from './map/scene';
import type {
  Bounds,
  CameraMove,
  Feature,
  FeatureCollection,
  MapCameraHandle,
  MapPress,
  MapViewHandle,
  Tracking,
} from './map/types';
import { showProblem } from './problem';

export { type MapLogEntry, onMapLog } from './map/log';
export type { PuckStyle } from './map/puckShape';
export type {
  Bounds,
  CameraMove,
  Feature,
  FeatureCollection,
  LatLon,
  MapCameraHandle,
  MapPress,
  MapRegion,
  MapViewHandle,
} from './map/types';

const SceneContext = createContext<Scene | null>(null);

/**
 * Outside a MapView this throws during the render, so callers need no null check of their own.
 */
function useScene(): Scene {
  const scene = useContext(SceneContext);
  if (!scene) throw new Error('Only a MapView can hold this');
  return scene;
}

export interface MapViewProps extends ViewProps, SceneListeners {
  ref?: Ref<MapViewHandle>;
  /** A MapLibre style; a new object redraws. */
  mapStyle: object;
  /** How a phone draws the map; a page has one way only. */
  surface?: 'texture' | 'view';
}

export function MapView({
  ref,
  mapStyle,
  surface: _surface,
  onStyleLoaded,
  onGraphicsGone,
  onRegionChanging,
  onRegionChanged,
  onPress,
  onLongPress,
  onLayout,
  children,
  ...props
}: MapViewProps) {
  const container = useRef<HTMLDivElement>(null);
  const [scene, setScene] = useState<Scene | null>(null);
  // The same scene as in the state, but readable without a render: the style effect and the handle
  // go through it, and it is null again after the removal.
  const current = useRef<Scene | null>(null);
  const listeners = useRef<SceneListeners>({});
  // Written on each render. The scene gets only a getter, so it reaches the newest handlers
  // without being created again.
  listeners.current = {
    onStyleLoaded,
    onGraphicsGone,
    onRegionChanging,
    onRegionChanged,
    onPress,
    onLongPress,
  };
  const style = mapStyle as StyleSpecification;
  // Creation takes the style of the first render; later ones go through the overlays, which keeps
  // the map alive.
  const firstStyle = useRef(style);

  useLayoutEffect(() => {
    try {
      const created = createScene(container.current!, firstStyle.current, () => listeners.current);
      current.current = created;
      setScene(created);
      return () => {
        // Emptied before the removal, so that a late call on the handle finds no scene instead of
        // a removed map.
        current.current = null;
        created.remove();
      };
    } catch (error) {
      // Only a PlatformError becomes a notice, and the children then never mount because the state
      // stays null. Anything else goes on to React.
      if (!(error instanceof PlatformError)) throw error;
      logMap('error', error.message);
      // In the map's place only: trips and settings work without it.
      container.current!.replaceChildren();
      showProblem('graphics', container.current!);
    }
  }, []);

  useEffect(() => current.current?.overlays.setStyle(style), [style]);

  useImperativeHandle(ref, () => handleOf(() => current.current), []);

  return (
    <View
      {...props}
      onLayout={event => {
        // Behind another screen a view has no size.
        if (event.nativeEvent.layout.width > 0) onLayout?.(event);
      }}
    >
      <div ref={container} style={StyleSheet.flatten(StyleSheet.absoluteFill) as React.CSSProperties} />
      {scene ? <SceneContext value={scene}>{children}</SceneContext> : null}
    </View>
  );
}

function handleOf(scene: () => Scene | null): MapViewHandle {
  // Looked up anew for each call. The queries are async, so this throw reaches their callers as a
  // rejected promise; the two location methods skip the follower instead.
  const map = () => {
    const { map } = scene() ?? {};
    if (!map) throw new PlatformError('unavailable', 'the map is gone');
    return map;
  };
  return {
    center: async () => middleOf(map()),
    zoom: async () => map().getZoom(),
    async toMap(x, y) {
      const { lat, lng } = map().unproject([x, y]);
      return { lat, lon: lng };
    },
    renderedFeatures: async (at, layers) => renderedFeatures(map(), at, layers),
    async setUserLocationSource(source, anchor, puckStyle) {
      // The page has no location of its own to show: without the app's there is no puck.
      const style = source === 'app' && puckStyle ? JSON.parse(puckStyle) : null;
      scene()?.follower.setPuck(style, anchor);
    },
    feedUserLocation(lat, lon, courseDeg, speedMps, accuracyM, leadMs, flags, halfDeg) {
      scene()?.follower.feed({ lat, lon, accuracyM, courseDeg, speedMps, leadMs, flags, halfDeg });
    },
  };
}

export interface MapCameraProps {
  ref?: Ref<MapCameraHandle>;
  initial: { bounds?: Bounds; zoom?: number };
  /** Follows the puck, with the map turned to its course or not, until the user moves the map. */
  tracking?: 'plain' | 'course';
  /**
   * This and the next three count only together with tracking: without it the follower is given
   * null.
   */
  zoom?: number;
  pitch?: number;
  bearing?: number;
  durationMs?: number;
  onTrackingEnded?(): void;
}

const DEFAULT_EASE_MS = 300;

export function MapCamera({
  ref,
  initial,
  tracking,
  zoom,
  pitch,
  bearing,
  durationMs,
  onTrackingEnded,
}: MapCameraProps) {
  const scene = useScene();
  // Later changes of the initial place are ignored; only the first one is shown.
  const start = useRef(initial);
  scene.onTrackingEnded.current = onTrackingEnded;

  useLayoutEffect(() => {
    const { map } = scene;
    const { bounds, zoom } = start.current;
    // With both given, the bounds settle the centre and the zoom then replaces the one that would
    // fit them.
    const show = () => {
      if (bounds) map.fitBounds(bounds, { animate: false });
      if (zoom !== undefined) map.jumpTo({ zoom });
    };
    show();
    if (map.getContainer().clientWidth > 0) return;
    // Made behind another screen, the map has no size to fit anything into before it comes to the front.
    const place = () => `${map.getCenter()} ${map.getZoom()}`;
    const first = place();
    map.once('resize', () => {
      // If anything has moved the camera before the map got its size, that place stays.
      if (place() === first) show();
    });
  }, [scene]);

  // The dependencies are plain values, so an equal render changes nothing, while one changed
  // number makes the follower set out anew from where the map is.
  useEffect(() => {
    const next: Tracking | null = tracking ? { mode: tracking, zoom, pitch, bearing, durationMs } : null;
    scene.follower.track(next);
  }, [scene, tracking, zoom, pitch, bearing, durationMs]);

  useImperativeHandle(ref, () => {
    const ease = (to: CameraMove) => {
      // Held before the ease starts: a follower that went on stepping would jump the camera away
      // from the movement.
      const release = scene.follower.hold();
      scene.map.easeTo({ ...targetOf(scene.map, to), duration: to.durationMs ?? DEFAULT_EASE_MS });
      // With a duration of 0 or reduced motion MapLibre finishes inside easeTo, and its moveend
      // has passed before anyone listens. Waiting for it would hold the follower until some later
      // movement.
      if (scene.map.isEasing()) scene.map.once('moveend', release);
      else release();
    };
    return { ease, stop: ease, jump: to => scene.map.jumpTo(targetOf(scene.map, to)) };
  }, [scene]);

  return null;
}

const SourceContext = createContext<{ id: string; layers: Set<string> } | null>(null);

export interface MapSourceProps {
  id: string;
  data: FeatureCollection;
  children?: ReactNode;
  /** True: the press was for these features and doesn't reach the map. */
  onPress?(features: Feature[], press: MapPress): boolean;
}

export function MapSource({ id, data, children, onPress }: MapSourceProps) {
  const { overlays, pressables } = useScene();
  // One object for the component's whole life: a new one on each render would make every layer
  // inside declare itself again.
  const [source] = useState(() => ({ id, layers: new Set<string>() }));
  const press = useRef(onPress);
  press.current = onPress;
  // Only whether there is a handler matters to the effect, so a new closure on each render doesn't
  // register the source again.
  const isPressable = onPress !== undefined;

  // React runs the layout effects of children first, so on mounting the overlays hear of the
  // layers inside before they hear of this source.
  useLayoutEffect(() => overlays.declareSource(id, data), [overlays, id, data]);
  // Apart from the declaration, so that new data doesn't take the source away in between.
  useLayoutEffect(() => () => overlays.removeSource(id), [overlays, id]);

  useEffect(() => {
    if (!isPressable) return;
    const pressable = {
      // Read at the time of the call, since layers may come and go after the registration.
      layers: () => [...source.layers],
      onPress: (features: Feature[], at: MapPress) => press.current?.(features, at) ?? false,
    };
    pressables.add(pressable);
    return () => {
      pressables.delete(pressable);
    };
  }, [pressables, source, isPressable]);

  return <SourceContext value={source}>{children}</SourceContext>;
}

export interface MapLayerProps {
  /** A MapLibre layer; inside a MapSource it draws that source. One whose id the style has changes that layer. */
  layer: object;
  /** The layer directly under or over which it lies; without one it goes on top. */
  below?: string;
  above?: string;
}

export function MapLayer({ layer: given, below, above }: MapLayerProps) {
  const { overlays } = useScene();
  const source = useContext(SourceContext);
  const place = useRef<HTMLElement>(null);
  const layer = given as LayerSpecification;

  // The layer counts by identity: an object written inline is declared again on each render.
  useLayoutEffect(
    () => overlays.declareLayer(place.current!, { layer, source: source?.id, below, above }),
    [overlays, layer, source, below, above],
  );

  // Depends on the id alone, so a new paint or filter leaves the source's set untouched.
  useLayoutEffect(() => {
    source?.layers.add(layer.id);
    return () => {
      source?.layers.delete(layer.id);
    };
  }, [source, layer.id]);

  return <i ref={place} hidden />;
}
