/*
 * Helpers from which the style's layers are put together: one fills in what they have in common,
 * two write filters, and one turns a table of sizes into an expression over the zoom.
 */
import type {
  DataDrivenPropertyValueSpecification,
  ExpressionFilterSpecification,
  ExpressionSpecification,
  LayerSpecification,
} from '@maplibre/maplibre-gl-style-spec';

type Drawn = Exclude<LayerSpecification, { type: 'background' }>;
type OfType<Type extends Drawn['type']> = Extract<Drawn, { type: Type }>;

/** A layer over one source layer of the region's tiles. */
export function layer<Type extends Drawn['type']>(
  type: Type,
  id: string,
  data: string,
  rest: Omit<OfType<Type>, 'id' | 'type' | 'source' | 'source-layer'>,
): LayerSpecification {
  return { id, type, source: 'map', 'source-layer': data, ...rest } as LayerSpecification;
}

export function isOneOf(property: string, values: string[]): ExpressionFilterSpecification {
  // Without `literal` the list itself would be read as an expression.
  return ['in', ['get', property], ['literal', values]];
}

export function all(...tests: ExpressionFilterSpecification[]): ExpressionFilterSpecification {
  return ['all', ...tests];
}

/** Sizes in points by zoom. */
export type Stops = Record<number, number>;

/** A size that grows with the zoom, as the ground does. */
export function growing(
  stops: Stops,
  valueAt: (value: number, zoom: number) => number | ExpressionSpecification = value => value,
): DataDrivenPropertyValueSpecification<number> {
  // Whole-number keys come out in ascending order however they were written, which `interpolate`
  // needs. `valueAt` runs per stop because `zoom` may feed just the outermost interpolation, so
  // choices by feature have to go inside it.
  const pairs = Object.entries(stops).flatMap(([zoom, value]) => [+zoom, valueAt(value, +zoom)]);
  return ['interpolate', ['exponential', 1.4], ['zoom'], ...pairs] as unknown as ExpressionSpecification;
}
