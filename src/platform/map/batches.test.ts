/*
 * Checks that layers whose sources share one batch still draw only their own shapes. The filter
 * that layerInBatch builds runs through the style specification's own evaluator over the merged
 * data, so what counts is the shapes drawn and not how the filter is written.
 */
import { featureFilter } from '@maplibre/maplibre-gl-style-spec';
import type { FilterSpecification } from 'maplibre-gl';
import { expect, it } from 'vitest';
import { batchData, batchesOf, type DeclaredSource, declaredProperties, layerInBatch } from './batches';
import type { Layer } from './stack';

/**
 * Both sources use the same batch and share a name, so the name alone can't tell their shapes
 * apart.
 */
const dots = (...names: string[]): DeclaredSource => ({
  data: {
    type: 'FeatureCollection',
    features: names.map(name => ({
      type: 'Feature',
      properties: { name },
      geometry: { type: 'Point', coordinates: [30.7, 46.4] },
    })),
  },
  batch: 'marks',
});

it('draws with each layer only the shapes of its own source', () => {
  const sources = new Map([
    ['stops', dots('first', 'second')],
    ['pins', dots('first')],
  ]);
  const [[id, batch]] = batchesOf(sources);
  const drawn = (layer: object) => {
    const { source, filter } = layerInBatch(layer as Layer, sources) as Layer & {
      filter: FilterSpecification;
    };
    expect(source).toBe(id);
    const test = featureFilter(filter, 'layers.filter');
    return batchData(batch)
      .features.filter(({ properties }) => test.filter({ zoom: 17 }, { type: 1, properties: properties! }))
      .map(({ properties }) => declaredProperties(properties));
  };
  expect(drawn({ source: 'stops' })).toEqual([{ name: 'first' }, { name: 'second' }]);
  // Two of the three merged shapes are called "first"; the layer's own filter has to work together
  // with the one for its source.
  expect(drawn({ source: 'stops', filter: ['==', ['get', 'name'], 'first'] })).toEqual([{ name: 'first' }]);
  expect(drawn({ source: 'pins' })).toEqual([{ name: 'first' }]);
});
