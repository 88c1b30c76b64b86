import { expect, it } from 'vitest';
import { LocalFrame } from '../src/nav/geo/frame';
import type { ShownPosition } from '../src/services/position/shownPosition';
import type { RoutePlan } from '../src/services/routing/routePlan';
import { plainGuidance, plainRoute } from '../src/services/routing/testing/plainRoute';
import { PHONE } from './browser';
import { testPage } from './testPage';

const app = testPage('mapLayers', { paints: true, folders: { '/maps/': 'build/maps' } });

/** Beside a house whose doors are numbered. */
const frame = new LocalFrame({ lat: 46.4492, lon: 30.7538 });
const at = (east: number, north: number) => frame.toCoordinate(east, north);

const planOf = (...coordinates: RoutePlan['coordinates']): RoutePlan => ({
  coordinates,
  legs: [],
  lengthM: 100,
  durationS: 10,
  offRoadM: { start: 0, end: 0 },
});
const guidance = plainGuidance({ progressAt: at(-60, -40), nextStop: 0, toStopM: 50, toNextM: 40 });
const far = Array.from({ length: 600 }, (_, i) => at(-60 + i / 10, 0));
const ROUTE = plainRoute({
  guidance,
  plan: planOf(at(-60, -60), ...far),
  destination: at(0, 0),
  stops: [{ key: 'a', ...at(-30, 0) }],
  maneuvers: [{ kind: 'right', atM: 60, turnRad: 1.5, ...at(-60, 0) }],
  alternatives: [{ plan: planOf(at(-60, 60), at(40, 60)), deltaS: 240, labelAt: at(30, 60) }],
});
const fix = (east: number, north: number) => ({ ...at(east, north), accuracyM: 5, timestamp: 0 });
const POSITION: ShownPosition = {
  ...fix(-60, -40),
  source: 'fused',
  trust: 'UNTRUSTED',
  satelliteFix: fix(40, -40),
  alternatives: [{ ...at(40, -70), weight: 0.4 }],
  simulatedOutage: { startedAt: 0, emulated: false, gnss: fix(0, -70) },
};
const cluster = { ...at(-30, -80), weight: 0.5, spreadM: 8 };

const OWN_LAYERS =
  /^(active-route|alternative-route|route-|speed-camera|parked-car|dropped-pin|placed-|gnss-ghost|map-match|simulated-outage|entrance-(badges|numbers)|near-)/;

it('draws everything that stands on the map', async () => {
  const page = await app.open({ size: PHONE });
  await page.waitForFunction(() => layersPage.isLoaded);
  await page.evaluate(
    ([route, position, overlay, car, camera, pin, placed]) => {
      layersPage.camera.jump({ center: car, zoom: 17 });
      layersPage.show({
        route,
        position,
        car: { ...car, headingRad: 1 },
        near: car,
        cameras: [camera],
        overlay: overlay as never,
        marks: { pin, placedMark: { at: placed, headingRad: 1 } },
      });
    },
    [
      ROUTE,
      POSITION,
      { clusters: [cluster], particles: [[cluster.lat, cluster.lon, 1, 0]] },
      at(0, 0),
      { id: 0, listed: true, ...at(30, 30) },
      at(-40, 30),
      at(0, 30),
    ] as const,
  );
  const missing = () =>
    page.evaluate(async pattern => {
      const { map } = document.querySelector('.maplibregl-map') as unknown as {
        map: { getLayersOrder(): string[] };
      };
      const own = map.getLayersOrder().filter(id => new RegExp(pattern).test(id));
      const drawn = await Promise.all(
        own.map(id => layersPage.map.renderedFeatures([0, 0, innerWidth, innerHeight], [id])),
      );
      return [own.length > 35, ...own.filter((_, i) => drawn[i].length === 0)];
    }, OWN_LAYERS.source);
  await expect.poll(missing).toEqual([true]);
  expect(app.browser.errors).toEqual([]);
});
