/*
 * Feeds small hand-made styles to the label steps and compares the order, zooms, filters, colours
 * and texts of the layers that come out. Several tests run a step on its own result, because a
 * second run must not add its layer again. Where a step has nothing to do, `toBe` asks for the
 * very same style object back.
 */
import { expect, test } from 'vitest';
import type { Language } from '../i18n/languages';
import {
  DRIVER_POI_FILTER,
  withBlackLabels,
  withHouseNumbers,
  withLabelLanguage,
  withPoisFromStreetLevel,
  withStreetPick,
} from './mapLabels';
import type { MapStyle, StyleLayer } from './mapStyle';

/**
 * `more` is spread last, so a test can override the defaults as well as add to them.
 */
function layer(id: string, data: string, more: Partial<StyleLayer> = {}): StyleLayer {
  return { id, type: 'symbol', source: 'map', 'source-layer': data, ...more };
}

const ids = (style: MapStyle) => style.layers.map(({ id }) => id);

// The last building layer is at index 2, so the numbers go in at index 3, above the road too.
// Without buildings there is no source to read numbers from, and the style stays as it is.
test('house numbers lie between the last buildings and what is drawn after them', () => {
  const buildings = [
    layer('building', 'building'),
    layer('road', 'transportation'),
    layer('building-3d', 'building'),
  ];
  const style = { layers: [...buildings, layer('label', 'place')] };
  const numbered = withHouseNumbers(style);
  expect(ids(numbered)).toEqual(['building', 'road', 'building-3d', 'housenumber', 'label']);
  expect(withHouseNumbers(numbered)).toBe(numbered);
  expect(ids(withHouseNumbers({ layers: [layer('label', 'place')] }))).toEqual(['label']);
});

// The first zoom is only ever raised: 14 becomes 16, 17 stays, and a layer without one gets none.
// The driver layer follows `poi_r1`, whose look it copies without the first zoom.
test('drivers see their places from afar and the others from street level', () => {
  const style = {
    layers: [
      layer('poi_r1', 'poi', { minzoom: 14, filter: ['has', 'rank'] }),
      layer('poi_r7', 'poi', { minzoom: 17 }),
      layer('poi_transit', 'poi'),
    ],
  };
  const shown = withPoisFromStreetLevel(style);
  expect(shown.layers.map(({ id, minzoom }) => [id, minzoom])).toEqual([
    ['poi_r1', 16],
    ['poi_driver', undefined],
    ['poi_r7', 17],
    ['poi_transit', undefined],
  ]);
  // The empty objects leave open what the two exclusions of hidden places contain; only the
  // exclusion of the driver's places is compared in full.
  expect(shown.layers[0].filter).toMatchObject([
    'all',
    ['has', 'rank'],
    ['all', {}, {}, ['!', DRIVER_POI_FILTER]],
  ]);
  expect(shown.layers[1].filter).toBe(DRIVER_POI_FILTER);
  // Only the ids are compared, since a second run narrows the filters of the other places once
  // more.
  expect(ids(withPoisFromStreetLevel(shown))).toEqual(ids(shown));
});

test('the street pick needs named streets', () => {
  const streets = { layers: [layer('names', 'transportation_name'), layer('label', 'place')] };
  expect(ids(withStreetPick(withStreetPick(streets)))).toEqual(['names', 'label', 'street-pick']);
  const none = { layers: [layer('label', 'place')] };
  expect(withStreetPick(none)).toBe(none);
});

// Each row gives id, data, paint and the expected text colour, halo colour and halo width. A width
// of 0.5 is raised to 1, while 2 and a halo colour of the layer's own are kept. Shields and
// transit stops pass through untouched, so their missing halo stays missing.
test.each([
  ['poi_r1', 'poi', { 'text-halo-width': 0.5 }, ['#000', 'rgba(255,255,255,0.9)', 1]],
  ['label_city', 'place', { 'text-halo-width': 2, 'text-halo-color': '#eee' }, ['#000', '#eee', 2]],
  ['road_label', 'transportation_name', {}, ['#000', 'rgba(255,255,255,0.9)', 1]],
  ['road_shield', 'transportation_name', {}, ['#333', undefined, undefined]],
  ['poi_transit', 'poi', {}, ['#333', undefined, undefined]],
])('light scheme: label %s', (id, data, paint, expected) => {
  const label = layer(id, data, {
    layout: { 'text-field': ['get', 'name'] },
    paint: { 'text-color': '#333', ...paint },
  });
  const black = withBlackLabels({ layers: [label] }).layers[0].paint!;
  expect([black['text-color'], black['text-halo-color'], black['text-halo-width']]).toEqual(expected);
});

// The world outline and the pack name their properties differently, `name_uk` against `name:uk`,
// so each row expects two texts.
test.each<[Language, unknown[], unknown[]]>([
  [
    'en',
    ['coalesce', ['get', 'name']],
    ['coalesce', ['get', 'name:en'], ['get', 'name:latin'], ['get', 'name']],
  ],
  [
    'uk',
    ['coalesce', ['get', 'name_uk'], ['get', 'name']],
    ['coalesce', ['get', 'name:uk'], ['get', 'name']],
  ],
])('labels in "%s"', (language, worldName, packName) => {
  const twoLines = ['concat', ['get', 'name'], '\n', ['get', 'name_uk']];
  const local = ['coalesce', ['get', 'name:nonlatin'], ['get', 'name']];
  const number = ['get', 'ref'];
  const layers = [
    layer('world_sea', '', { layout: { 'text-field': twoLines } }),
    layer('label_city', 'place', { layout: { 'text-field': local } }),
    layer('shield', 'transportation_name', { layout: { 'text-field': number } }),
  ];
  const translated = withLabelLanguage({ layers }, language);
  expect(translated.layers.map(({ layout }) => layout?.['text-field'])).toEqual([
    worldName,
    packName,
    number,
  ]);
});
