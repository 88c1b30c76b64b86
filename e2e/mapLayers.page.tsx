// The map of the installed region with everything that the app draws on it, as the tests tell it.
import { useMemo, useState } from 'react';
import { StyleSheet } from 'react-native';
import { CameraLayers } from '../src/components/map/layers/CameraLayers';
import { DebugLayers } from '../src/components/map/layers/DebugLayers';
import { EntranceLayers } from '../src/components/map/layers/EntranceLayers';
import { GhostLayers } from '../src/components/map/layers/GhostLayers';
import { MarkLayers, type MarkLayersProps } from '../src/components/map/layers/MarkLayers';
import { NearLayers } from '../src/components/map/layers/NearLayers';
import { ParkedCarLayers } from '../src/components/map/layers/ParkedCarLayers';
import { PuckLayers } from '../src/components/map/layers/PuckLayers';
import { RouteLayers } from '../src/components/map/layers/RouteLayers';
import { MapSetup } from '../src/components/map/MapSetup';
import { entranceFeatures } from '../src/config/mapEntrances';
import { nearHouses } from '../src/config/mapNear';
import type { CarPose } from '../src/config/mapParkedCar';
import { useScreenStyle } from '../src/config/screenStyle';
import type { LatLon } from '../src/nav/geo/frame';
import type { SpeedCamera } from '../src/nav/speed/speedAhead';
import { useColorScheme } from '../src/platform/display';
import { MapCamera, type MapCameraHandle, MapView, type MapViewHandle } from '../src/platform/map';
import { activeSearchIndex, useMapPacks } from '../src/services/offline-map/offlineMaps';

import type { MapMatchOverlay } from '../src/services/position/service/mapMatchOverlay';
import type { ShownPosition } from '../src/services/position/shownPosition';
import type { RouteSnapshot } from '../src/services/routing/routeSnapshot';
import { Colors } from '../src/theme/palette';
import { show } from './show';

interface Shown {
  route: RouteSnapshot | null;
  position: ShownPosition | null;
  cameras: SpeedCamera[];
  car: CarPose | null;
  near: LatLon | null;
  zoom: number;
  overlay: MapMatchOverlay | null;
  marks: Pick<MarkLayersProps, 'pin' | 'placedMark'>;
}

const NOTHING: Shown = {
  route: null,
  position: null,
  cameras: [],
  car: null,
  near: null,
  zoom: 17,
  overlay: null,
  marks: { pin: null, placedMark: null },
};

function MapOfLayers() {
  const [shown, setShown] = useState(NOTHING);
  layersPage.show = change => setShown({ ...NOTHING, ...change });
  const { route, position, cameras, car, near, zoom, overlay, marks } = shown;
  const scheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const palette = Colors[scheme];
  const { installed } = useMapPacks();
  const style = useScreenStyle(scheme);
  const index = activeSearchIndex(installed);
  const entrances = useMemo(() => entranceFeatures(index, [30.72, 46.43, 30.78, 46.47]), [index]);
  const houses = useMemo(() => nearHouses(index, near), [index, near]);
  if (!style) return <MapSetup />;
  return (
    <MapView
      ref={handle => {
        if (handle) layersPage.map = handle;
      }}
      style={StyleSheet.absoluteFill}
      mapStyle={style}
      onStyleLoaded={() => {
        layersPage.isLoaded = true;
      }}
    >
      <MapCamera
        ref={handle => {
          if (handle) layersPage.camera = handle;
        }}
        initial={{ zoom }}
      />
      <EntranceLayers entrances={entrances} near={near} />
      <NearLayers style={style} near={near} houses={houses} pois zoom={zoom} />
      <RouteLayers route={route} palette={palette} speedMps={position?.speedMps} onChoose={() => {}} />
      <CameraLayers cameras={cameras} aheadId={position?.cameraAhead?.id} />
      <ParkedCarLayers car={car} scheme={scheme} zoom={zoom} />
      <MarkLayers {...marks} palette={palette} scheme={scheme} />
      <GhostLayers position={position} palette={palette} />
      <DebugLayers position={position} overlay={overlay} palette={palette} />
      <PuckLayers position={position} palette={palette} />
    </MapView>
  );
}

declare global {
  var layersPage: {
    isLoaded: boolean;
    map: MapViewHandle;
    camera: MapCameraHandle;
    /** Everything not named is gone. */
    show(shown: Partial<Shown>): void;
  };
}

globalThis.layersPage = { isLoaded: false } as typeof layersPage;
show(<MapOfLayers />);
