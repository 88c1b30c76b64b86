/**
 * The parts of a MapLibre style that the transforms of this folder read and write. Values stay loose on
 * purpose: a style comes with the map pack, and what a transform doesn't know it passes on untouched.
 * Transforms are pure: they return a new style and never change the one they got.
 */
export interface MapStyle {
  sources?: Record<string, StyleSource>;
  layers: StyleLayer[];
  sprite?: string | { id: string; url: string }[];
  [member: string]: unknown;
}

export interface StyleSource {
  type: string;
  attribution?: string;
  [member: string]: unknown;
}

export interface StyleLayer {
  id: string;
  type: string;
  source?: string;
  'source-layer'?: string;
  filter?: unknown;
  minzoom?: number;
  maxzoom?: number;
  layout?: Record<string, unknown>;
  paint?: Record<string, unknown>;
  [member: string]: unknown;
}

export function withLayers(style: MapStyle, change: (layer: StyleLayer) => StyleLayer): MapStyle {
  return { ...style, layers: style.layers.map(change) };
}

/** The layer's filter with one more condition. */
export function narrowed(layer: StyleLayer, condition: unknown): StyleLayer {
  return { ...layer, filter: layer.filter === undefined ? condition : ['all', layer.filter, condition] };
}

/** Whether an expression holds a text as one of its elements, however deep. */
export function mentions(expression: unknown, text: string): boolean {
  return Array.isArray(expression) && expression.some(part => part === text || mentions(part, text));
}
