/*
 * Checks that merging layers leaves the picture as it was. Sample ways and areas are run through
 * the filters and expressions of the full and the reduced style with MapLibre's own evaluator, and
 * the resulting strokes and fills are compared in drawing order at several zooms.
 */
import {
  createPropertyExpression,
  featureFilter,
  latest,
  type StylePropertySpecification,
} from '@maplibre/maplibre-gl-style-spec';
import { expect, test } from 'vitest';
import { mapStyle } from '../../maps/style/style';
import { tintDarkStyle } from './mapDark';
import { withFewerLayers } from './mapFewerLayers';
import type { MapStyle, StyleLayer } from './mapStyle';

/**
 * `type` and `properties` are what filters and expressions read of a feature; `data` is matched
 * against a layer's source layer.
 */
interface Shape {
  type: 'LineString' | 'Polygon';
  data: string;
  properties: Record<string, string | number>;
}

const WAYS = ['motorway', 'primary', 'trunk', 'tertiary', 'minor', 'service', 'path', 'rail'];
const KINDS: Shape['properties'][] = [{}, { brunnel: 'bridge' }, { brunnel: 'tunnel' }, { ramp: 1 }];
const AREAS = ['school', 'retail', 'quarry', 'residential', 'wood', 'grass', 'sand', 'farmland'];
/**
 * Each way comes plain, as a bridge, as a tunnel and as a ramp, and each area in both source
 * layers: 32 lines and 16 polygons.
 */
const SHAPES: Shape[] = [
  ...WAYS.flatMap(name => KINDS.map(kind => shape('LineString', 'transportation', { class: name, ...kind }))),
  ...AREAS.flatMap(name => ['landuse', 'landcover'].map(data => shape('Polygon', data, { class: name }))),
];

function shape(type: Shape['type'], data: string, properties: Shape['properties']): Shape {
  return { type, data, properties };
}

/** All strokes and fills that the map makes of the shapes, from below. */
function drawn(style: MapStyle, zoom: number): string[] {
  return style.layers
    .filter(({ type, minzoom = 0 }) => ['line', 'fill'].includes(type) && zoom >= minzoom)
    .flatMap(layer => {
      const { filter } = featureFilter(layer.filter as never, 'filter');
      const shapes = SHAPES.filter(
        one => one.data === layer['source-layer'] && filter({ zoom }, one as never),
      );
      // Within a layer a higher sort key is drawn later. Without a key all count as 0, and the
      // stable sort keeps the order of SHAPES.
      const order = (one: Shape) => Number(propertyOf(layer, 'layout', 'sort-key', one, zoom) ?? 0);
      return shapes
        .toSorted((a, b) => order(a) - order(b))
        .map(one => {
          const color = propertyOf(layer, 'paint', 'color', one, zoom);
          const width = layer.type === 'line' ? Number(propertyOf(layer, 'paint', 'width', one, zoom)) : 0;
          // The layer's id is left out on purpose of the comparison: a stroke may come from
          // another layer, but not with another colour, width or place in the order.
          return `${Object.values(one.properties)}: ${color} ${width.toFixed(3)}`;
        });
    });
}

/**
 * Evaluates a property for one shape as the map would, with the style specification's default
 * where the layer sets none.
 */
function propertyOf(
  { type, ...layer }: StyleLayer,
  part: 'layout' | 'paint',
  name: string,
  shape: Shape,
  zoom: number,
): unknown {
  const property = `${type}-${name}`;
  const spec = latest[`${part}_${type}` as 'paint_line'][
    property as 'line-color'
  ] as StylePropertySpecification;
  const value = layer[part]?.[property];
  if (value === undefined) return spec.default;
  const expression = createPropertyExpression(value, property, spec);
  // An expression that cannot be parsed fails the test instead of passing as equal in both styles.
  if (expression.result === 'error') throw new Error(`${property}: ${JSON.stringify(expression.value)}`);
  return expression.value.evaluate({ zoom }, shape as never);
}

// The dark tint picks colours by layer id, so it is applied before the layers become fewer.
test.each([
  ['light', mapStyle() as unknown as MapStyle],
  ['dark', tintDarkStyle(mapStyle() as unknown as MapStyle)],
])('the %s map is drawn the same from a quarter fewer layers', (_, style) => {
  const fewer = withFewerLayers(style);
  expect(fewer.layers.length).toBeLessThan(0.75 * style.layers.length);
  // The lists are compared in order, so a merge that puts one stroke above another where it was
  // below fails too.
  for (const zoom of [5, 11, 13, 14, 15, 16, 17, 19]) expect(drawn(fewer, zoom)).toEqual(drawn(style, zoom));
});
