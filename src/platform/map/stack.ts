import type { GeoJSONSourceSpecification, LayerSpecification, StyleSpecification } from 'maplibre-gl';
import type { FeatureCollection } from './types';

/** A layer that a component declares over the map's style. */
export interface DeclaredLayer {
  layer: LayerSpecification;
  /** The declared source around it, if any. */
  source?: string;
  below?: string;
  above?: string;
}

export type Layer = LayerSpecification & { source?: string };

/**
 * The map's whole pile of layers, from below: the style's own with the declared ones in their places.
 * A declared layer whose id the style has changes that layer where it lies. One whose source is empty is hidden: the map
 * looks after every tile of each source that it shows, in every frame, whether there is anything in it or not.
 */
export function stackLayers(
  style: LayerSpecification[],
  declared: DeclaredLayer[],
  isEmpty: (source: string | undefined) => boolean = () => false,
): Layer[] {
  const stack: Layer[] = [...style];
  const own = new Map(style.map((layer, index) => [layer.id, index]));
  for (const entry of declared) {
    const index = own.get(entry.layer.id);
    if (index !== undefined) stack[index] = changed(stack[index], entry);
  }
  for (const entry of declared) {
    if (!own.has(entry.layer.id))
      stack.splice(placeOf(stack, entry), 0, complete(entry, isEmpty(entry.source)));
  }
  if (plainGround(stack) !== null) stack[0] = complete({ layer: stack[0] }, true);
  return stack;
}

/**
 * The colour under everything else, where it is one. The page itself shows it, since the map would draw it tile by tile in
 * every frame.
 */
export function plainGround([lowest]: Layer[]): string | null {
  if (lowest?.type !== 'background') return null;
  const { 'background-color': color, ...more } = lowest.paint ?? {};
  return typeof color === 'string' && Object.keys(more).length === 0 ? color : null;
}

/** Directly beside the layer it names; on top when it names none that exists. */
function placeOf(stack: Layer[], { below, above }: DeclaredLayer): number {
  const named = stack.findIndex(layer => layer.id === (below ?? above));
  if (named < 0) return stack.length;
  return below === undefined ? named + 1 : named;
}

/** The same objects give the same result, so that an unchanged layer is known by its identity. */
const merged = new WeakMap<LayerSpecification, { under: LayerSpecification; result: Layer }>();
const completed = new WeakMap<LayerSpecification, { source?: string; isHidden: boolean; result: Layer }>();

function changed(under: Layer, { layer }: DeclaredLayer): Layer {
  const known = merged.get(layer);
  if (known?.under === under) return known.result;
  const result = {
    ...under,
    ...layer,
    layout: { ...under.layout, ...layer.layout },
    paint: { ...under.paint, ...layer.paint },
  } as Layer;
  merged.set(layer, { under, result });
  return result;
}

function complete({ layer, source }: DeclaredLayer, isHidden: boolean): Layer {
  const known = completed.get(layer);
  if (known && known.source === source && known.isHidden === isHidden) return known.result;
  const shown = isHidden ? { ...layer, layout: { ...layer.layout, visibility: 'none' } } : layer;
  const result = (source === undefined ? shown : { ...shown, source }) as Layer;
  completed.set(layer, { source, isHidden, result });
  return result;
}

/** The style with everything declared in it. */
export function wholeStyle(
  style: StyleSpecification,
  sources: ReadonlyMap<string, FeatureCollection>,
  layers: Layer[],
): StyleSpecification {
  const declared = [...sources].map(([id, data]) => [id, geoJsonSource(data)]);
  return { ...style, sources: { ...style.sources, ...Object.fromEntries(declared) }, layers };
}

/**
 * Nearer than this the map enlarges what it has. Each change of the data goes to every tile in view: at street level they
 * would be twenty, ten times a second for the beginning of a route.
 */
const FINEST_TILES = 14;
/** Points that a tile knows beyond its edges: enough for wide lines. With the usual 128, most changes would go to two tiles. */
const BEYOND_EDGE_PT = 32;

export function geoJsonSource(data: FeatureCollection): GeoJSONSourceSpecification {
  return { type: 'geojson', data, maxzoom: FINEST_TILES, buffer: BEYOND_EDGE_PT };
}
