// One map view and nothing else of the app.
import type { FeatureCollection } from 'geojson';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import {
  MapCamera,
  type MapCameraHandle,
  type MapCameraProps,
  MapLayer,
  MapSource,
  MapView,
  type MapViewHandle,
  type PuckStyle,
} from '../src/platform/map';

/** A square of 0.02° round 0, 0. */
const SQUARE: FeatureCollection = {
  type: 'FeatureCollection',
  features: [
    {
      type: 'Feature',
      properties: { index: 7 },
      geometry: {
        type: 'Polygon',
        coordinates: [
          [
            [-0.01, -0.01],
            [0.01, -0.01],
            [0.01, 0.01],
            [-0.01, 0.01],
            [-0.01, -0.01],
          ],
        ],
      },
    },
  ],
};

const layer = (id: string, color: string) => ({ id, type: 'fill', paint: { 'fill-color': color } });
const LOWER = layer('lower', 'green');
const UPPER = layer('upper', 'red');
const LATE = layer('late', 'blue');

const styleOf = (color: string) => ({
  version: 8,
  sources: {},
  layers: [
    { id: 'land', type: 'background', paint: { 'background-color': color } },
    { id: 'names', type: 'background', paint: { 'background-opacity': 0 } },
  ],
});

/** A square that is filled with an image. */
const dotted = (sprites: string[]) => ({
  ...styleOf('white'),
  sprite: sprites.map(id => ({ id, url: `${location.origin}/dots-${id}` })),
  sources: { square: { type: 'geojson', data: SQUARE } },
  layers: [
    { id: 'land', type: 'background' },
    { id: 'dots', type: 'fill', source: 'square', paint: { 'fill-pattern': 'dot' } },
    { id: 'names', type: 'background', paint: { 'background-opacity': 0 } },
  ],
});

const PUCK: PuckStyle = {
  dot: 0xff0a84ff,
  doubt: 0xffb47d38,
  bg: 0xffffffff,
  ring: 0xffffffff,
  edge: 0xff000000,
  halo: 0,
  haloOpacity: 0,
  haloR: 0,
  r: 8,
  ringWidth: 3,
  edgeWidth: 1,
  coneR: 34,
  coneHalfDeg: 28,
  coneOpacity: 0.3,
  coneEdge: 1,
  coneRing: 0,
};

interface Shown {
  style: object;
  /** Mounts a layer between the two that are there from the start. */
  late: boolean;
  covered: boolean;
  camera: Partial<MapCameraProps>;
}

function Page() {
  const [shown, setShown] = useState<Shown>({
    style: styleOf('white'),
    late: false,
    covered: false,
    camera: {},
  });
  const note = (name: string) => (detail?: unknown) => {
    stage.events.push([name, detail]);
  };
  stage.show = change => setShown(before => ({ ...before, ...change }));
  return (
    <div style={{ position: 'fixed', inset: 0, display: shown.covered ? 'none' : 'flex' }}>
      <MapView
        ref={handle => {
          if (handle) stage.map = handle;
        }}
        style={{ flex: 1 }}
        mapStyle={shown.style}
        onStyleLoaded={note('loaded')}
        onPress={note('press')}
        onLongPress={note('longPress')}
        onLayout={({ nativeEvent }) => note('layout')(nativeEvent.layout.width)}
      >
        <MapCamera
          ref={handle => {
            if (handle) stage.camera = handle;
          }}
          initial={{ zoom: 14 }}
          onTrackingEnded={note('trackingEnded')}
          {...shown.camera}
        />
        <MapSource
          id="square"
          data={SQUARE}
          onPress={([feature]) => {
            note('square')(feature.properties);
            return true;
          }}
        >
          <MapLayer layer={LOWER} below="names" />
          {shown.late ? <MapLayer layer={LATE} below="names" /> : null}
          <MapLayer layer={UPPER} below="names" />
        </MapSource>
      </MapView>
    </div>
  );
}

declare global {
  var stage: {
    events: [name: string, detail: unknown][];
    styleOf: typeof styleOf;
    dotted: typeof dotted;
    puck: string;
    map: MapViewHandle;
    camera: MapCameraHandle;
    show(change: Partial<Shown>): void;
  };
}

globalThis.stage = {
  events: [],
  styleOf,
  dotted,
  puck: JSON.stringify(PUCK),
} as unknown as typeof stage;
createRoot(document.querySelector('#root')!).render(<Page />);
