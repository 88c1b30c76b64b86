/*
 * Runs a style with one label and three sources through finishStyle, then checks the label's
 * colour and text and the sources' credits. The style has no building, poi or street name data, so
 * no label step adds a layer and the label can be read as the first one.
 */
import { expect, test } from 'vitest';
import type { Language } from '../i18n/languages';
import { finishStyle, MAP_ATTRIBUTION } from './mapFinish';
import type { MapStyle } from './mapStyle';

const packed: MapStyle = {
  sources: {
    map: { type: 'vector' },
    relief: { type: 'vector', attribution: 'Relief © its makers' },
    pins: { type: 'geojson' },
  },
  layers: [
    {
      id: 'label_city',
      type: 'symbol',
      source: 'map',
      'source-layer': 'place',
      layout: { 'text-field': ['get', 'name:nonlatin'] },
      paint: { 'text-color': '#333' },
    },
  ],
};

test('each scheme colours the labels its own way, and only a given language changes them', () => {
  const labelIn = (scheme: 'light' | 'dark', language?: Language) => {
    const [{ layout, paint }] = finishStyle(packed, { scheme, language, world: null }).layers;
    return [paint!['text-color'], JSON.stringify(layout!['text-field'])];
  };
  expect(labelIn('light')).toEqual(['#000', '["get","name:nonlatin"]']);
  expect(labelIn('dark', 'uk')).toEqual([
    'hsla(0, 0%, 100%, 1)',
    '["coalesce",["get","name:uk"],["get","name"]]',
  ]);
});

// One source for each case: `map` has no credit and gets one, `relief` keeps the one it brings,
// and `pins` isn't vector data and gets none.
test('vector data is credited to its makers', () => {
  expect(finishStyle(packed, { scheme: 'light', world: null }).sources).toEqual({
    ...packed.sources,
    map: { type: 'vector', attribution: MAP_ATTRIBUTION },
  });
});
