import { type Ref, useCallback, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { entranceArea } from '../../config/mapEntrances';
import { type CarPose, dotOnCar } from '../../config/mapParkedCar';
import type { MapStyle } from '../../config/mapStyle';
import { useScreenStyle } from '../../config/screenStyle';
import type { LatLon } from '../../nav/geo/frame';
import { type Insets, useColorScheme } from '../../platform/display';
import {
  type Bounds,
  MapCamera,
  type MapPress,
  type MapRegion,
  MapView,
  type MapViewHandle,
} from '../../platform/map';
import { useParkedCar } from '../../providers/position';
import { useNews, useRuntime } from '../../providers/runtime';
import { installedRegion } from '../../services/offline-map/installedMaps';
import { activeCameras, useMapPacks } from '../../services/offline-map/offlineMaps';
import { possibleMps } from '../../services/position/possibleSpeed';
import { ANDROID_BLURS } from '../../theme/glass';
import { Colors, type Scheme } from '../../theme/palette';
import { useFedPuck, usePuckSource } from './appPuck';
import type { CameraMode } from './camera/cameraMode';
import type { DotInsets } from './camera/followCamera';
import { type MapControl, useMapControl } from './camera/mapControl';
import { useMapCamera } from './camera/useMapCamera';
import {
  DrivenCameras,
  DrivenDebug,
  DrivenGhost,
  DrivenPuck,
  DrivenRoute,
  DrivenSurroundings,
} from './layers/DrivenLayers';
import { MarkLayers } from './layers/MarkLayers';
import { ParkedCarLayers } from './layers/ParkedCarLayers';
import { MapCredit, type MapCreditProps } from './MapCredit';
import './mapLog';
import { alternativeAt, type MapPick, pickAt } from './mapPresses';
import type { CompassHeading } from './orientation/compassHeading';
import { type PlacedMark, type PlacingStep, STANDING_MPS } from './placingSteps';

/** For a screen whose touches don't reach the map. */
export interface MapControlHandle extends MapControl {
  /** Takes the alternative route at a point of the view. */
  tap(x: number, y: number): void;
}

export interface MapSurfaceProps {
  mode: CameraMode;
  /** Shows the dot together with the satellite fix that is not believed. */
  ghostView: boolean;
  /** Shown by the puck in place of the car's course. */
  compass?: CompassHeading | null;
  /** The way that is up in "follow-heading"; null when none is known. */
  headingUpRad: number | null;
  /** The driver moved the map. */
  onUserInteraction(): void;
  onLongPress(at: LatLon, pick: MapPick): void;
  pin: LatLon | null;
  /** Takes the camera's notes for the trip log. */
  logCamera?(text: string): void;
  placing?: PlacingStep;
  placeFrom?: LatLon | null;
  /** The middle of the map while the car's place is chosen. */
  onCenter?(center: LatLon): void;
  /** A tap while the way is chosen that the car faces. */
  onTap?(at: LatLon): void;
  placedMark?: PlacedMark | null;
  /** Each new number shows the whole route. */
  overview?: number | null;
  /** Points from the edges; null shows no credit. */
  creditAt?: MapCreditProps['at'] | null;
  onReady?(): void;
  /** The system's unless told otherwise. */
  scheme?: Scheme;
  /** Edges of the view that panels cover, in points. */
  insets?: DotInsets;
  /** The map is fed while the app is not in front: it has a screen of its own. */
  onOwnScreen?: boolean;
  /** How much larger than a phone's the car's screen draws. */
  carScale?: number;
  /** Keeps to the sizes that the makers of car screens ask for. */
  carGuidelineSizes?: boolean;
  /** Where the dot lies with the way of travel up, as a share of the free height from its top. */
  headingUpDotAt?: number;
  control?: Ref<MapControlHandle>;
  /** Zoom levels by which the camera follows nearer. */
  followZoomShift?: number;
  /** What cards cover when a route is shown whole, in points; without it the usual room stays free. */
  framePadding?: Insets;
}

const NO_INSETS: Insets = { top: 0, bottom: 0, left: 0, right: 0 };
const CREDIT_AT = { bottom: 8, left: 18 };
/** Where a map without a region begins. */
const FIRST_ZOOM = 15.4;
const NO_SIZE = { width: 0, height: 0 };

/** The offline map with the car on it, and a camera that goes along. */
export function MapSurface(props: MapSurfaceProps) {
  const { carScale, carGuidelineSizes = true } = props;
  const systemScheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const scheme = props.scheme ?? systemScheme;
  const style = useScreenStyle(
    scheme,
    carScale ? { scale: carScale, guidelineSizes: carGuidelineSizes } : undefined,
  );
  return (
    <View style={[StyleSheet.absoluteFill, { backgroundColor: Colors[scheme].bg }]}>
      {style ? <DrivenMap {...props} scheme={scheme} style={style} /> : null}
    </View>
  );
}

function DrivenMap({
  scheme,
  style,
  mode,
  ghostView,
  compass = null,
  headingUpRad,
  onUserInteraction,
  onLongPress,
  pin,
  logCamera,
  placing = null,
  placeFrom = null,
  onCenter,
  onTap,
  placedMark = null,
  overview = null,
  creditAt = CREDIT_AT,
  onReady,
  insets = NO_INSETS,
  onOwnScreen = false,
  carScale,
  headingUpDotAt = 0.8,
  control,
  followZoomShift = 0,
  framePadding,
}: MapSurfaceProps & { scheme: Scheme; style: MapStyle }) {
  const palette = Colors[scheme];
  const { installed } = useMapPacks();
  const runtime = useRuntime();

  const map = useRef<MapViewHandle>(null);
  const [loaded, setLoaded] = useState(false);
  const [mapReady, setMapReady] = useState(false);
  const exactSize = useRef(NO_SIZE);
  const [mapSize, setMapSize] = useState(NO_SIZE);
  const [zoom, setZoom] = useState(FIRST_ZOOM);
  const [area, setArea] = useState<Bounds | null>(null);

  const { cameraRef, director, native } = useMapCamera({
    mapReady,
    mapSize,
    insets,
    headingUpDotAt,
    mode,
    headingUpRad,
    ghostView,
    placing,
    placeFrom,
    overview,
    framePadding,
    onCenter,
    onUserInteraction,
    logCamera,
    zoomOffset: followZoomShift - (carScale ? Math.log2(carScale) : 0),
  });
  usePuckSource(map, { loaded, scheme, anchor: native.anchor, onSet: setMapReady });

  const car = useShownCar(placedMark);
  useFedPuck(map, { ready: mapReady, always: onOwnScreen, hidden: useDotOnCar(car, zoom), compass });

  const cameras = useMemo(() => activeCameras(installed)?.index.cameras ?? null, [installed]);

  const choose = useCallback((index: number) => runtime.routes.chooseAlternative(index), [runtime]);
  const mapControl = useMapControl({ view: map, camera: cameraRef, size: exactSize });
  useImperativeHandle(control, () => ({
    pan(dx, dy) {
      director.outsideGesture();
      mapControl.pan(dx, dy);
    },
    fling(vx, vy) {
      director.outsideGesture();
      mapControl.fling(vx, vy);
    },
    zoom(factor, focus, animated) {
      director.outsideGesture();
      mapControl.zoom(factor, focus, animated);
    },
    async tap(x, y) {
      const index = await alternativeAt(map.current, x, y, runtime.routes.getSnapshot());
      if (index !== null) choose(index);
    },
  }));

  const follow = ({ zoom, bearing, pitch, bounds }: MapRegion) => {
    setArea(before => entranceArea(before, bounds ?? null, zoom ?? Number.NaN));
    if ([zoom, bearing, pitch].every(Number.isFinite)) setZoom(Math.round(zoom! * 10) / 10);
  };

  const bounds = installedRegion(installed, installed.active)?.bounds;
  return (
    <>
      <MapView
        ref={map}
        style={StyleSheet.absoluteFill}
        mapStyle={style}
        surface={ANDROID_BLURS ? 'texture' : 'view'}
        onStyleLoaded={() => {
          setLoaded(true);
          onReady?.();
        }}
        onLayout={({ nativeEvent: { layout } }) => {
          const { width, height } = layout;
          exactSize.current = { width, height };
          setMapSize({ width: Math.round(width), height: Math.round(height) });
        }}
        onRegionChanging={region => {
          director.regionChanging(region);
          follow(region);
        }}
        onRegionChanged={region => {
          director.regionChanged(region);
          follow(region);
        }}
        onPress={({ lat, lon }) => {
          if (placing === 'heading') onTap?.({ lat, lon });
        }}
        onLongPress={async (press: MapPress) => {
          if (placing) return;
          const { lat, lon } = press;
          onLongPress({ lat, lon }, await pickAt(map.current, press, zoom));
        }}
      >
        <MapCamera
          ref={cameraRef}
          initial={bounds ? { bounds } : { zoom: FIRST_ZOOM }}
          {...native.follow}
          onTrackingEnded={() => {
            if (mode !== 'free') director.followEnded();
          }}
        />
        <DrivenSurroundings
          style={loaded ? style : null}
          area={area}
          zoom={zoom}
          isNarrowed={mode === 'follow-heading'}
          pois={!carScale}
        />
        <DrivenRoute palette={palette} onChoose={choose} />
        <DrivenCameras cameras={cameras} />
        <ParkedCarLayers car={car} scheme={scheme} zoom={zoom} />
        <MarkLayers
          pin={pin}
          placedMark={placedMark?.draft ? placedMark : null}
          palette={palette}
          scheme={scheme}
        />
        <DrivenGhost palette={palette} />
        <DrivenDebug palette={palette} />
        <DrivenPuck palette={palette} />
      </MapView>
      {creditAt ? <MapCredit at={creditAt} scheme={scheme} start={loaded} /> : null}
    </>
  );
}

/** The car as the driver placed it, or where it was parked. */
function useShownCar(placedMark: PlacedMark | null): CarPose | null {
  const parked = useParkedCar();
  const placed = useMemo(() => {
    if (!placedMark || placedMark.draft || placedMark.headingRad === null) return null;
    return { ...placedMark.at, headingRad: placedMark.headingRad };
  }, [placedMark]);
  return placed ?? parked;
}

/** Whether the dot would hide the standing car. */
function useDotOnCar(car: CarPose | null, zoom: number): boolean {
  const { subscribe, getSnapshot } = useRuntime().position;
  const wasOn = useRef(false);
  const look = () => {
    const position = getSnapshot();
    const before = { zoom, wasOn: wasOn.current };
    const isStanding = position !== null && possibleMps(position) < STANDING_MPS;
    wasOn.current = car !== null && isStanding && dotOnCar(position, car, before);
    return wasOn.current;
  };
  return useNews({ subscribe, getSnapshot: look }, Object.is);
}
