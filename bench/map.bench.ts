/** What the map's data costs the thread that draws the screen; on a phone it takes several times as long. */
import { mapStyle } from '../maps/style/style';
import { farStart } from '../src/components/map/layers/routeLineStart';
import { collect, lineFeature, pointFeatures } from '../src/config/mapFeatures';
import { finishStyle } from '../src/config/mapFinish';
import type { MapStyle } from '../src/config/mapStyle';
import { table } from './table';
import { repeat, timed } from './timed';

const ROUNDS = 50;
const ROUTE_POINTS = 20_000;
const CAMERAS = 5000;

export default function map(): void {
  style();
  route();
  cameras();
}

function style(): void {
  const text = JSON.stringify(mapStyle());
  const world = { url: 'file:///world.geojson', region: 'odesa' };
  const read = () => JSON.parse(text) as MapStyle;
  const works: [string, () => unknown][] = [
    ['read alone', read],
    ['by day', () => finishStyle(read(), { scheme: 'light', language: 'uk', world })],
    ['by night', () => finishStyle(read(), { scheme: 'dark', language: 'uk', world })],
  ];
  compare(`The region's style, ${Math.round(text.length / 1000)} kB`, 'style', works);
}

/** The map's worker gets a copy of everything that is sent to it. */
const send = (coordinates: number[][]) => structuredClone(collect([lineFeature(coordinates, null)]));

function route(): void {
  const line = Array.from({ length: ROUTE_POINTS }, (_, i) => [30 + i * 1e-4, 50 + Math.sin(i / 50) * 1e-2]);
  let next = 0;
  compare(`A route of ${ROUTE_POINTS.toLocaleString('en')} points at each one passed`, 'sent to the map', [
    ['the near piece', () => send(line.slice(++next, farStart(next) + 1))],
    ['all that is ahead', () => send(line.slice(++next))],
  ]);
}

function cameras(): void {
  const places = Array.from({ length: CAMERAS }, (_, id) => ({ id, lat: 46 + id * 1e-3, lon: 30 }));
  compare(`${CAMERAS.toLocaleString('en')} speed cameras, once for each release of the maps`, 'cameras', [
    ['drawn up', () => pointFeatures(places, ({ id }) => ({ id }))],
    ['and sent to the map', () => structuredClone(pointFeatures(places, ({ id }) => ({ id })))],
  ]);
}

function compare(title: string, what: string, works: [name: string, work: () => unknown][]): void {
  const ms = works.map(([, work]) => {
    repeat(ROUNDS, work);
    return timed(() => repeat(ROUNDS, work)) / ROUNDS;
  });
  const rows = works.map(([name], i) => ({
    [what]: name,
    took: `${ms[i].toFixed(2)} ms`,
    'of the first': `${(ms[i] / ms[0]).toFixed(1)} ×`,
  }));
  table(title, rows);
}
