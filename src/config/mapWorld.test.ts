import { expect, test } from 'vitest';
import type { MapStyle } from './mapStyle';
import { withWorld } from './mapWorld';

const world = { url: 'file:///maps/common/world.geojson', region: 'odesa' };

test('the world takes the looks of the pack and stays off the region', () => {
  const style: MapStyle = {
    sources: { map: { type: 'vector' } },
    layers: [
      { id: 'background', type: 'background', paint: { 'background-color': '#eee' } },
      { id: 'water', type: 'fill', source: 'map', 'source-layer': 'water', paint: { 'fill-color': '#9bf' } },
      {
        id: 'boundary_2',
        type: 'line',
        source: 'map',
        'source-layer': 'boundary',
        paint: { 'line-width': 3 },
      },
      { id: 'label_country_2', type: 'symbol', source: 'map', 'source-layer': 'place', maxzoom: 9 },
    ],
  };
  const { layers, sources } = withWorld(style, world);

  expect(sources).toEqual({ ...style.sources, world: { type: 'geojson', data: world.url, maxzoom: 14 } });
  // No "boundary_3" and no sea labels in the pack: none in the world.
  expect(layers.map(({ id }) => id)).toEqual([
    'background',
    'water',
    'boundary_2',
    'world_water',
    'world_land',
    'world_boundary',
    'world_label_country_2',
  ]);
  const [water, land, border, country] = layers.slice(3);
  expect(water.paint).toEqual({ 'fill-color': '#9bf', 'fill-antialias': false });
  expect(land.paint).toEqual({ 'fill-color': '#eee', 'fill-outline-color': '#eee' });
  expect(land.filter).toEqual(['all', ['==', ['get', 'kind'], 'land'], ['!', ['has', 'covered:odesa']]]);
  expect(border).toEqual({
    id: 'world_boundary',
    type: 'line',
    source: 'world',
    paint: { 'line-width': 3 },
    filter: ['==', ['get', 'kind'], 'border'],
  });
  expect(country).toMatchObject({ maxzoom: 9, layout: { 'text-field': ['get', 'name'] } });
});

test('without an outline the style stays as it is', () => {
  const style = { layers: [{ id: 'label_country_1', type: 'symbol' }] };
  expect(withWorld(style, null)).toBe(style);
});
