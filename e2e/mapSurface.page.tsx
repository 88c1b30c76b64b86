// The region's map as a home screen holds it, with a car that drives there and the app's own puck feeder.
import { useState } from 'react';
import { useCameraMode } from '../src/components/map/camera/useCameraMode';
import { MapSetup } from '../src/components/map/MapSetup';
import { MapSurface } from '../src/components/map/MapSurface';
import type { MapPick } from '../src/components/map/mapPresses';
import { useHeadingUp, useMoving } from '../src/components/map/orientation/headingUp';
import { useHasUsableMap } from '../src/config/packStyle';
import type { LatLon } from '../src/nav/geo/frame';
import { PositionProvider } from '../src/providers/position';
import { useRuntime } from '../src/providers/runtime';
import { getMapPacks, removeRegion } from '../src/services/offline-map/offlineMaps';
import { show } from './show';
import { DrivenCar } from './streetCar';

const car = new DrivenCar();

function Home() {
  const [pin, setPin] = useState<LatLon | null>(null);
  const camera = useCameraMode({
    recording: true,
    onTrip: true,
    isMoving: useMoving(),
    routes: useRuntime().routes,
    log: text => surfacePage.notes.push(text),
  });
  const headingUpRad = useHeadingUp(null);
  return (
    <>
      <MapSurface
        camera={{
          mode: camera.cameraMode,
          headingUpRad,
          overview: camera.overview,
          onGesture: camera.onGesture,
          log: text => surfacePage.notes.push(text),
        }}
        pin={pin}
        onLongPress={(at, pick) => {
          setPin(at);
          surfacePage.picks.push(pick);
        }}
        onReady={() => {
          surfacePage.isReady = true;
        }}
      />
      {useHasUsableMap() ? null : <MapSetup />}
    </>
  );
}

declare global {
  var surfacePage: {
    isReady: boolean;
    car: DrivenCar;
    notes: string[];
    picks: MapPick[];
    removeRegion(): void;
  };
}

globalThis.surfacePage = {
  isReady: false,
  car,
  notes: [],
  picks: [],
  removeRegion() {
    surfacePage.isReady = false;
    removeRegion(getMapPacks().installed.active!);
  },
};
show(
  <PositionProvider gnss={false}>
    <Home />
  </PositionProvider>,
);
