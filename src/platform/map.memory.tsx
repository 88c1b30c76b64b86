import type { LayerSpecification, StyleSpecification } from 'maplibre-gl';
import { createContext, useContext, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';
import { degrees, radians } from './degrees';
import { PlatformError } from './errors';
import type {
  CameraMove,
  Feature,
  LatLon,
  MapCameraHandle,
  MapCameraProps,
  MapLayerProps,
  MapLogEntry,
  MapPress,
  MapRegion,
  MapSourceProps,
  MapViewHandle,
  MapViewProps,
} from './map';
import { WORLD_PT } from './map/mercator';
import { inPageOrder } from './map/overlays';
import { type DeclaredLayer, type Layer, stackLayers } from './map/stack';

export type * from './map';
export type { FakeMap };

type Look = Required<Omit<MapRegion, 'bounds' | 'byUser'>>;

const EASE_MS = 300;

/** A map on the screen, as a test sees and touches it. Its picture lies north up, seen from above. */
class FakeMap {
  /** What the app told the map and its camera, in order: ["jump", { zoom: 14 }]. */
  readonly calls: unknown[][] = [];
  readonly sources = new Map<string, MapSourceProps>();
  readonly declared = new Map<Element, DeclaredLayer>();
  camera: MapCameraProps | null = null;
  /** Where it looks. */
  look: Look = { center: { lat: 0, lon: 0 }, zoom: 0, bearing: 0, pitch: 0 };
  size = { width: 390, height: 844 };
  /** Answers `renderedFeatures`. */
  drawnFeatures: (at: number[], layers: string[]) => Feature[] = () => [];
  private glide: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly props: () => MapViewProps) {}

  /** The props as last drawn. */
  get view(): MapViewProps {
    return this.props();
  }

  /** The style's layers with the declared ones in their places, from below. */
  get layers(): Layer[] {
    return stackLayers((this.view.mapStyle as StyleSpecification).layers ?? [], inPageOrder(this.declared));
  }

  toMap(x: number, y: number): LatLon {
    const { center, zoom } = this.look;
    const world = WORLD_PT * 2 ** zoom;
    const northing = Math.asinh(Math.tan(radians(center.lat)));
    const up = this.size.height / 2 - y;
    return {
      lat: degrees(Math.atan(Math.sinh(northing + (up * 2 * Math.PI) / world))),
      lon: center.lon + ((x - this.size.width / 2) * 360) / world,
    };
  }

  loadStyle(): void {
    this.view.onStyleLoaded?.();
  }

  layOut(width: number, height: number): void {
    this.size = { width, height };
    const layout = { x: 0, y: 0, width, height };
    this.view.onLayout?.({ nativeEvent: { layout } } as LayoutChangeEvent);
  }

  /** The user's fingers move the map, which takes the camera from the puck; `hold` keeps them on it. */
  drag(to: Partial<Look>, { hold = false } = {}): void {
    clearTimeout(this.glide);
    if (this.camera?.tracking) this.camera.onTrackingEnded?.();
    this.move(to, true, hold);
  }

  /** A tap at a place, the middle if none is named, with the features of each source that lie under it. */
  press(at: Partial<MapPress> = {}, under: Record<string, Feature[]> = {}): void {
    const press = this.pressAt(at);
    const taken = [...this.sources.values()]
      .reverse()
      .some(({ id, onPress }) => under[id] && onPress?.(under[id], press));
    if (!taken) this.view.onPress?.(press);
  }

  longPress(at: Partial<MapPress> = {}): void {
    this.view.onLongPress?.(this.pressAt(at));
  }

  moveCamera(how: keyof MapCameraHandle, to: CameraMove): void {
    this.calls.push([how, to]);
    clearTimeout(this.glide);
    const { center, zoom, bearing, pitch, durationMs = EASE_MS } = to;
    const arrive = () => this.move({ center, zoom, bearing, pitch }, false);
    if (how === 'jump') arrive();
    else this.glide = setTimeout(arrive, durationMs);
  }

  remove(): void {
    clearTimeout(this.glide);
  }

  private move(to: Partial<Look>, byUser: boolean, moving = false): void {
    const given = Object.entries(to).filter(([, value]) => value !== undefined);
    this.look = { ...this.look, ...Object.fromEntries(given) };
    const { width, height } = this.size;
    const { lat: north, lon: west } = this.toMap(0, 0);
    const { lat: south, lon: east } = this.toMap(width, height);
    const region: MapRegion = { ...this.look, bounds: [west, south, east, north], byUser };
    this.view.onRegionChanging?.(region);
    if (!moving) this.view.onRegionChanged?.(region);
  }

  private pressAt({
    x = this.size.width / 2,
    y = this.size.height / 2,
    ...place
  }: Partial<MapPress>): MapPress {
    return { ...this.toMap(x, y), ...place, x, y };
  }
}

const MapContext = createContext<FakeMap | null>(null);

function useMap(): FakeMap {
  const map = useContext(MapContext);
  if (!map) throw new Error('Only a MapView can hold this');
  return map;
}

export function MapView(props: MapViewProps) {
  const latest = useRef(props);
  latest.current = props;
  const current = useRef<FakeMap | null>(null);
  const [map, setMap] = useState<FakeMap | null>(null);

  // As on the device, what the map holds is mounted only when there is a map.
  useLayoutEffect(() => {
    const created = new FakeMap(() => latest.current);
    fake.maps.push(created);
    current.current = created;
    setMap(created);
    return () => {
      created.remove();
      fake.maps = fake.maps.filter(map => map !== created);
      current.current = null;
    };
  }, []);

  useImperativeHandle(props.ref, () => handleOf(() => current.current), []);

  return <>{map ? <MapContext value={map}>{props.children}</MapContext> : null}</>;
}

function handleOf(shown: () => FakeMap | null): MapViewHandle {
  const map = () => {
    const found = shown();
    if (!found) throw new PlatformError('unavailable', 'the map is gone');
    return found;
  };
  return {
    center: async () => map().look.center,
    zoom: async () => map().look.zoom,
    toMap: async (x, y) => map().toMap(x, y),
    renderedFeatures: async (at, layers) => map().drawnFeatures(at, layers),
    async setUserLocationSource(...source) {
      shown()?.calls.push(['setUserLocationSource', ...source]);
    },
    feedUserLocation(...location) {
      shown()?.calls.push(['feedUserLocation', ...location]);
    },
  };
}

export function MapCamera(props: MapCameraProps) {
  const map = useMap();
  const start = useRef(props.initial);

  useLayoutEffect(() => {
    map.camera = props;
  });

  useLayoutEffect(() => {
    const { bounds, zoom = map.look.zoom } = start.current;
    const [west, south, east, north] = bounds ?? [0, 0, 0, 0];
    map.look = { ...map.look, zoom, center: { lat: (south + north) / 2, lon: (west + east) / 2 } };
    return () => {
      map.camera = null;
    };
  }, [map]);

  useImperativeHandle(
    props.ref,
    () => ({
      ease: to => map.moveCamera('ease', to),
      jump: to => map.moveCamera('jump', to),
      stop: to => map.moveCamera('stop', to),
    }),
    [map],
  );

  return null;
}

const SourceContext = createContext<string | undefined>(undefined);

export function MapSource(props: MapSourceProps) {
  const { sources } = useMap();
  const { id, children } = props;
  useLayoutEffect(() => {
    sources.set(id, props);
  });
  useLayoutEffect(
    () => () => {
      sources.delete(id);
    },
    [sources, id],
  );
  return <SourceContext value={id}>{children}</SourceContext>;
}

export function MapLayer({ layer, below, above }: MapLayerProps) {
  const { declared } = useMap();
  const source = useContext(SourceContext);
  const place = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const element = place.current!;
    declared.set(element, { layer: layer as LayerSpecification, source, below, above });
    return () => {
      declared.delete(element);
    };
  }, [declared, layer, source, below, above]);
  return <i ref={place} hidden />;
}

let handle: ((entry: MapLogEntry) => boolean) | null = null;

export function onMapLog(handler: (entry: MapLogEntry) => boolean): void {
  handle = handler;
}

export const fake = {
  /** The maps on the screen, the oldest first. */
  maps: [] as FakeMap[],
  /** Raises a log entry; true when it was handled. */
  log: (entry: MapLogEntry): boolean => handle?.(entry) ?? false,
  reset(): void {
    fake.maps = [];
    handle = null;
  },
};
