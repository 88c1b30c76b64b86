import { type Ref, useCallback, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { entranceArea } from '../../config/mapEntrances';
import type { MapStyle } from '../../config/mapStyle';
import { type CarScreen, useScreenStyle } from '../../config/screenStyle';
import type { LatLon } from '../../nav/geo/frame';
import { useColorScheme } from '../../platform/display';
import {
  type Bounds,
  MapCamera,
  type MapCameraProps,
  type MapPress,
  type MapRegion,
  MapView,
  type MapViewHandle,
} from '../../platform/map';
import { useRuntime } from '../../providers/runtime';
import { installedRegion } from '../../services/offline-map/installedMaps';
import { activeCameras, useMapPacks } from '../../services/offline-map/offlineMaps';
import { ANDROID_BLURS } from '../../theme/glass';
import { Colors, type Scheme } from '../../theme/palette';
import { useFedPuck, usePuckSource } from './appPuck';
import type { CameraWish } from './camera/cameraWish';
import { createMapControl, type MapControl } from './camera/mapControl';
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
import type { MapPlacing } from './placingSteps';
import { useDotOnCar, useStandingCar } from './standingCar';

/** For a screen whose touches don't reach the map. */
export interface MapControlHandle extends MapControl {
  /** Takes the alternative route at a point of the view. */
  tap(x: number, y: number): void;
}

export interface MapSurfaceProps {
  camera: CameraWish;
  /** The system's unless told otherwise. */
  scheme?: Scheme;
  /** Only for a map on the car's own screen, which is fed also while the app is not in front. */
  carScreen?: CarScreen;
  /** Shown by the puck in place of the car's course. */
  compass?: CompassHeading | null;
  placing?: MapPlacing;
  pin?: LatLon | null;
  onLongPress?(at: LatLon, pick: MapPick): void;
  /** Points from the edges; null shows no credit. */
  creditAt?: MapCreditProps['at'] | null;
  /** The map has its style. */
  onReady?(): void;
  control?: Ref<MapControlHandle>;
}

const CREDIT_AT = { bottom: 8, left: 18 };
/** Where a map without a region begins. */
const FIRST_ZOOM = 15.4;
const NO_SIZE = { width: 0, height: 0 };

/** The offline map with the car on it, and a camera that goes along. */
export function MapSurface(props: MapSurfaceProps) {
  const systemScheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const scheme = props.scheme ?? systemScheme;
  const style = useScreenStyle(scheme, props.carScreen);
  const [{ turn, initial }, setView] = useState<{ turn: number; initial?: InitialView }>({ turn: 0 });
  return (
    <View style={[StyleSheet.absoluteFill, { backgroundColor: Colors[scheme].bg }]}>
      {style ? (
        <DrivenMap
          key={turn}
          {...props}
          scheme={scheme}
          style={style}
          initial={initial}
          onGraphicsGone={last => setView({ turn: turn + 1, initial: last })}
        />
      ) : null}
    </View>
  );
}

type InitialView = MapCameraProps['initial'];

interface DrivenMapProps extends MapSurfaceProps {
  scheme: Scheme;
  style: MapStyle;
  /** Of the map whose place this one takes; else the region is shown whole. */
  initial?: InitialView;
  onGraphicsGone(last: InitialView): void;
}

function DrivenMap({
  camera,
  scheme,
  style,
  carScreen,
  compass = null,
  placing,
  pin = null,
  onLongPress,
  creditAt = CREDIT_AT,
  onReady,
  control,
  initial,
  onGraphicsGone,
}: DrivenMapProps) {
  const palette = Colors[scheme];
  const { installed } = useMapPacks();
  const { routes } = useRuntime();

  const map = useRef<MapViewHandle>(null);
  const [loaded, setLoaded] = useState(false);
  const [mapReady, setMapReady] = useState(false);
  const exactSize = useRef(NO_SIZE);
  const [mapSize, setMapSize] = useState(NO_SIZE);
  const { zoom, area, takeRegion } = useShownRegion();

  const screenScale = carScreen?.scale;
  const { cameraRef, director, native } = useMapCamera(camera, { mapReady, mapSize, screenScale, placing });
  usePuckSource(map, { loaded, scheme, anchor: native.anchor, onSet: setMapReady });

  const mark = placing?.mark ?? null;
  const car = useStandingCar(mark);
  const hidden = useDotOnCar(car, zoom);
  useFedPuck(map, { ready: mapReady, always: carScreen !== undefined, hidden, compass });

  const cameras = useMemo(() => activeCameras(installed)?.index.cameras ?? null, [installed]);

  const choose = useCallback((index: number) => routes.chooseAlternative(index), [routes]);
  const [gestures] = useState(() =>
    createMapControl({
      view: map,
      camera: cameraRef,
      size: exactSize,
      onGesture: () => director.outsideGesture(),
    }),
  );
  useImperativeHandle(control, () => ({
    ...gestures,
    async tap(x, y) {
      const index = await alternativeAt(map.current, x, y, routes.getSnapshot());
      if (index !== null) choose(index);
    },
  }));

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
        onGraphicsGone={async () => {
          const { lat, lon } = await map.current!.center();
          onGraphicsGone({ bounds: [lon, lat, lon, lat], zoom });
        }}
        onLayout={({ nativeEvent: { layout } }) => {
          const { width, height } = layout;
          exactSize.current = { width, height };
          setMapSize({ width: Math.round(width), height: Math.round(height) });
        }}
        onRegionChanging={region => {
          director.regionChanging(region);
          takeRegion(region);
        }}
        onRegionChanged={region => {
          director.regionChanged(region);
          takeRegion(region);
        }}
        onPress={({ lat, lon }) => {
          if (placing?.step === 'heading') placing.aim({ lat, lon });
        }}
        onLongPress={async (press: MapPress) => {
          if (placing?.step || !onLongPress) return;
          const { lat, lon } = press;
          onLongPress({ lat, lon }, await pickAt(map.current, press, zoom));
        }}
      >
        <MapCamera
          ref={cameraRef}
          initial={initial ?? (bounds ? { bounds } : { zoom: FIRST_ZOOM })}
          {...native.follow}
          onTrackingEnded={() => {
            if (camera.mode !== 'free') director.followEnded();
          }}
        />
        <DrivenSurroundings
          style={loaded ? style : null}
          area={area}
          zoom={zoom}
          isNarrowed={camera.mode === 'follow-heading'}
          pois={!carScreen}
        />
        <DrivenRoute palette={palette} onChoose={choose} />
        <DrivenCameras cameras={cameras} />
        <ParkedCarLayers car={car} scheme={scheme} zoom={zoom} />
        <MarkLayers pin={pin} placedMark={mark?.draft ? mark : null} palette={palette} scheme={scheme} />
        <DrivenGhost palette={palette} />
        <DrivenDebug palette={palette} />
        <DrivenPuck palette={palette} />
      </MapView>
      {creditAt ? <MapCredit at={creditAt} scheme={scheme} start={loaded} /> : null}
    </>
  );
}

/** What is in view, only as exactly as the layers need it: a moving map tells it ten times a second. */
function useShownRegion() {
  const [zoom, setZoom] = useState(FIRST_ZOOM);
  const [area, setArea] = useState<Bounds | null>(null);
  const takeRegion = ({ zoom, bearing, pitch, bounds }: MapRegion) => {
    setArea(before => entranceArea(before, bounds ?? null, zoom ?? Number.NaN));
    if ([zoom, bearing, pitch].every(Number.isFinite)) setZoom(Math.round(zoom! * 10) / 10);
  };
  return { zoom, area, takeRegion };
}
