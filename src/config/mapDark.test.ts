import { expect, test } from 'vitest';
import { tintDarkStyle } from './mapDark';
import type { StyleLayer } from './mapStyle';

const white = 'hsla(0, 0%, 100%, 1)';
const black = 'hsla(0, 0%, 0%, 1)';
const trunks = ['match', ['get', 'class'], 'trunk', '#ff8a1f', '#f2b43c'];

test.each<[type: string, id: string, paint: object, dark: object]>([
  [
    'background',
    'background',
    { 'background-color': '#f8f4f0' },
    { 'background-color': 'hsla(223, 24%, 6%, 1)' },
  ],
  ['fill', 'landuse_park', { 'fill-color': '#d8e8c8' }, { 'fill-color': 'hsla(146, 40%, 8%, 1)' }],
  ['fill', 'water', { 'fill-color': 'rgba(158,189,255,0.5)' }, { 'fill-color': 'hsla(211, 87%, 15%, 0.5)' }],
  ['fill', 'wetland', { 'fill-pattern': 'reeds' }, { 'fill-color': '#0c1c13' }],
  ['line', 'road_minor', { 'line-color': '#fff' }, { 'line-color': 'hsla(219, 15%, 35%, 1)' }],
  ['line', 'road_motorway_casing', { 'line-color': 'hsl(28,72%,69%)' }, { 'line-color': black }],
  ['line', 'road_trunk_primary', { 'line-color': '#fea' }, { 'line-color': trunks }],
  ['line', 'waterway', { 'line-color': '#a0c8f0' }, { 'line-color': 'hsla(211, 87%, 15%, 1)' }],
  [
    'line',
    'road_minor_ramp',
    { 'line-color': ['interpolate', ['linear'], ['zoom'], 14, '#fff', 16, '#eee'] },
    {
      'line-color': [
        'interpolate',
        ['linear'],
        ['zoom'],
        14,
        'hsla(219, 15%, 35%, 1)',
        16,
        'hsla(219, 15%, 35%, 1)',
      ],
    },
  ],
  [
    'symbol',
    'label_city',
    { 'text-color': '#333' },
    { 'text-color': white, 'text-halo-color': black, 'text-halo-width': 1.2 },
  ],
  [
    'symbol',
    'label_town',
    { 'text-color': '#333', 'text-halo-color': 'rgba(255,255,255,0.8)', 'text-halo-width': 2 },
    { 'text-color': white, 'text-halo-color': 'hsla(0, 0%, 0%, 0.8)', 'text-halo-width': 2 },
  ],
  [
    'symbol',
    'road_label',
    { 'text-color': '#333' },
    {
      'text-color': 'hsla(0, 0%, 7%, 1)',
      'text-halo-color': 'hsla(0, 0%, 100%, 0.95)',
      'text-halo-width': 2,
      'text-halo-blur': 0,
    },
  ],
  [
    'symbol',
    'poi_driver',
    { 'text-color': '#333', 'text-halo-color': '#fff', 'text-halo-width': 1.5 },
    { 'text-color': 'hsla(216, 28%, 93%, 1)', 'text-halo-color': black, 'text-halo-width': 1.5 },
  ],
  ['symbol', 'road_shield', { 'text-color': '#333' }, { 'text-color': '#333' }],
  ['raster', 'relief', {}, { 'raster-brightness-max': 0.25, 'raster-opacity': 0.4 }],
  ['circle', 'stop', { 'circle-color': '#fff' }, { 'circle-color': '#fff' }],
])('dark %s layer "%s"', (type, id, paint, dark) => {
  const light: StyleLayer = { id, type, paint: { ...paint } };
  const tinted = tintDarkStyle({ layers: [light] });
  expect(tinted.layers[0].paint).toEqual(dark);
  expect(light.paint).toEqual(paint);
});
