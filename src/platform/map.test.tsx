// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import { useEffect, useRef, useState } from 'react';
import { Text } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { type LatLon, MapCamera, type MapCameraHandle, MapLayer, MapSource, MapView } from './map';
import { fake } from './map.memory';

afterEach(() => {
  cleanup();
  fake.reset();
  vi.useRealTimers();
});

const STYLE = { layers: [{ id: 'land' }, { id: 'names' }] };
const PIN = { id: 'pin', type: 'circle' };
const ROAD = { id: 'road', type: 'line' };
const ODESA = { lat: 46.48, lon: 30.72 };
const here = (place: LatLon) => ({
  type: 'Feature' as const,
  properties: null,
  geometry: { type: 'Point' as const, coordinates: [place.lon, place.lat] },
});

/** Looks at the pin that a long press sets, until a tap on it takes it away. */
function PinMap() {
  const camera = useRef<MapCameraHandle>(null);
  const [pin, setPin] = useState<LatLon | null>(null);
  const [middle, setMiddle] = useState<LatLon | null>(null);
  const [follows, setFollows] = useState(true);
  useEffect(() => {
    if (pin) camera.current?.ease({ center: pin, durationMs: 500 });
  }, [pin]);
  return (
    <>
      <MapView
        mapStyle={STYLE}
        onLongPress={({ lat, lon }) => setPin({ lat, lon })}
        onRegionChanged={({ center }) => setMiddle(center ?? null)}
      >
        <MapCamera
          ref={camera}
          initial={{ zoom: 14 }}
          tracking={follows ? 'course' : undefined}
          onTrackingEnded={() => setFollows(false)}
        />
        {pin ? (
          <MapSource
            id="pins"
            data={{ type: 'FeatureCollection', features: [here(pin)] }}
            onPress={() => {
              setPin(null);
              return true;
            }}
          >
            <MapLayer layer={PIN} />
          </MapSource>
        ) : null}
        <MapLayer layer={ROAD} below="names" />
      </MapView>
      <Text>{`${follows ? 'following' : 'free'} ${middle?.lat.toFixed(2)}`}</Text>
    </>
  );
}

test('a component on the map runs without a browser', () => {
  vi.useFakeTimers();
  render(<PinMap />);
  const [map] = fake.maps;
  const layers = () => map.layers.map(({ id }) => id).join(' ');
  expect(layers()).toBe('land road names');

  act(() => map.longPress(ODESA));
  expect(layers()).toBe('land road names pin');
  expect(map.calls).toEqual([['ease', { center: ODESA, durationMs: 500 }]]);
  act(() => vi.advanceTimersByTime(500));
  screen.getByText('following 46.48');

  act(() => map.drag({ center: map.toMap(195, 0) }));
  screen.getByText('free 46.49');
  act(() => map.press({}, { pins: [here(ODESA)] }));
  expect([layers(), map.sources.size]).toEqual(['land road names', 0]);
});
