// @vitest-environment happy-dom
import { type StyleSpecification, validateStyleMin } from '@maplibre/maplibre-gl-style-spec';
import { cleanup, render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it } from 'vitest';
import { mapStyle } from '../../../../maps/style/style';
import { finishStyle } from '../../../config/mapFinish';
import type { MapStyle } from '../../../config/mapStyle';
import { I18nProvider } from '../../../i18n/provider';
import type { SpeedCamera } from '../../../nav/speed/speedAhead';
import { MapView } from '../../../platform/map';
import { fake } from '../../../platform/map.memory';
import type { ShownPosition } from '../../../services/position/shownPosition';
import type { GuidanceStep, RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { Colors, type Scheme } from '../../../theme/palette';
import { CameraLayers } from './CameraLayers';
import { DebugLayers } from './DebugLayers';
import { EntranceLayers } from './EntranceLayers';
import { GhostLayers } from './GhostLayers';
import { MarkLayers } from './MarkLayers';
import { NearLayers } from './NearLayers';
import { ParkedCarLayers } from './ParkedCarLayers';
import { PuckLayers } from './PuckLayers';
import { RouteLayers } from './RouteLayers';

afterEach(() => {
  cleanup();
  fake.reset();
});

const styles = Object.fromEntries(
  (['light', 'dark'] as const).map(scheme => [
    scheme,
    finishStyle(mapStyle() as unknown as MapStyle, { scheme, world: null }),
  ]),
) as Record<Scheme, MapStyle>;

function drawOnMap(layers: ReactNode, scheme: Scheme = 'light') {
  const draw = (children: ReactNode) => (
    <I18nProvider>
      <MapView mapStyle={styles[scheme]}>{children}</MapView>
    </I18nProvider>
  );
  const { rerender } = render(draw(layers));
  const [map] = fake.maps;
  return {
    map,
    redraw: (next: ReactNode) => rerender(draw(next)),
    /** What each source shows, for finding out which are sent to the map anew. */
    shown: () => new Map([...map.sources].map(([id, { data }]) => [id, data])),
  };
}

const place = (lat: number) => ({ lat, lon: 30 });
const places = Array.from({ length: 600 }, (_, i) => place(46 + i / 1000));
const plan = { coordinates: places } as RouteSnapshot['plan'];
const guidance = { state: 'on', passedIndex: 3, progressAt: place(46.0032), nextIndex: 0 } as GuidanceStep;
const ROUTE = {
  destination: places[599],
  stops: [],
  status: 'active',
  replanning: false,
  plan,
  guidance,
  alternatives: [150, -150].map(deltaS => ({ plan, deltaS, labelAt: places[9] })),
} as unknown as RouteSnapshot;
const CAMERAS = places.slice(0, 9).map((at, id): SpeedCamera => ({ id, listed: true, ...at }));

it.each(['light', 'dark'] as const)('speaks the language of map styles: %s', scheme => {
  const palette = Colors[scheme];
  const near = place(46);
  const doors = { type: 'FeatureCollection' as const, features: [] };
  const position = { ...near, trust: 'TRUSTED' } as ShownPosition;
  const { map } = drawOnMap(
    <>
      <EntranceLayers entrances={doors} near={near} />
      <NearLayers style={styles[scheme]} near={near} houses={doors} pois zoom={17} />
      <RouteLayers route={ROUTE} palette={palette} onChoose={() => {}} />
      <CameraLayers cameras={CAMERAS} aheadId={3} />
      <ParkedCarLayers car={{ ...near, headingRad: 1 }} scheme={scheme} zoom={17} />
      <MarkLayers pin={near} placedMark={{ at: near, headingRad: 1 }} palette={palette} scheme={scheme} />
      <GhostLayers position={position} palette={palette} />
      <DebugLayers position={position} overlay={null} palette={palette} />
      <PuckLayers position={position} palette={palette} />
    </>,
    scheme,
  );
  const sources = [...map.sources].map(([id, { data }]) => [id, { type: 'geojson', data }]);
  const whole = {
    ...styles[scheme],
    layers: map.layers,
    sources: { ...styles[scheme].sources, ...Object.fromEntries(sources) },
  };
  expect(validateStyleMin(whole as StyleSpecification).map(({ message }) => message)).toEqual([]);
});

it('sends the map only the head of the route while the car is between two points of it', () => {
  const route = (step: Partial<GuidanceStep>) => (
    <RouteLayers
      route={{ ...ROUTE, guidance: { ...guidance, ...step } }}
      palette={Colors.light}
      onChoose={() => {}}
    />
  );
  const { redraw, shown } = drawOnMap(route({}));
  const sentBy = (step: Partial<GuidanceStep>) => {
    const before = shown();
    redraw(route(step));
    return [...shown()].filter(([id, data]) => data !== before.get(id)).map(([id]) => id);
  };
  expect(sentBy({ progressAt: place(46.0035) })).toEqual(['active-route-head']);
  // Two metres on, the dot still hides where the line begins.
  expect(sentBy({ progressAt: place(46.00352) })).toEqual([]);
  expect(sentBy({ progressAt: place(46.0041), passedIndex: 4 })).toEqual([
    'active-route',
    'active-route-head',
  ]);
});

it('takes the alternative that the driver presses, and leaves other presses to the map', () => {
  const chosen: number[] = [];
  const { map } = drawOnMap(
    <RouteLayers route={ROUTE} palette={Colors.light} onChoose={index => chosen.push(index)} />,
  );
  const labels = map.sources.get('alternative-route-labels')!.data.features;
  expect(labels.map(({ properties }) => properties?.label)).toEqual(['+3 хв', '−3 хв']);
  map.press({}, { 'alternative-route-labels': [labels[1]] });
  // The alternatives lie under the driver's own route all the way.
  map.press(places[9], { 'alternative-routes': map.sources.get('alternative-routes')!.data.features });
  expect(chosen).toEqual([1]);
});

it('lets the camera ahead stand out without sending all of them again', () => {
  const { map, redraw, shown } = drawOnMap(<CameraLayers cameras={CAMERAS} />);
  const [before, layer] = [shown(), map.layers.at(-1)];
  redraw(<CameraLayers cameras={CAMERAS} aheadId={3} />);
  expect(shown()).toEqual(before);
  expect(shown().get('speed-cameras')).toBe(before.get('speed-cameras'));
  expect(map.layers.at(-1)).not.toEqual(layer);
});
