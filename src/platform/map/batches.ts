import type { ExpressionSpecification, FilterSpecification, GeoJSONSourceSpecification } from 'maplibre-gl';
import type { Layer } from './stack';
import type { Feature, FeatureCollection } from './types';

/** Shapes that a component declares. */
export interface DeclaredSource {
  data: FeatureCollection;
  /** The map holds all sources of one batch as a single one. */
  batch: string;
}

/** What the map holds as one source: the data of each declared one in it. */
export type Batch = ReadonlyMap<string, FeatureCollection>;

/** The property that tells from which declared source a shape comes. */
const FROM = 'declared-in';

/** By the names of the map's sources. */
export function batchesOf(sources: ReadonlyMap<string, DeclaredSource>): Map<string, Batch> {
  const batches = new Map<string, Map<string, FeatureCollection>>();
  for (const [id, { data, batch }] of sources) {
    const name = `declared-${batch}`;
    batches.set(name, (batches.get(name) ?? new Map()).set(id, data));
  }
  return batches;
}

export function isSameBatch(a: Batch, b: Batch): boolean {
  return a.size === b.size && [...a].every(([id, data]) => b.get(id) === data);
}

export function batchData(batch: Batch): FeatureCollection {
  const features = [...batch].flatMap(([id, data]) =>
    data.features.map(feature => ({ ...feature, properties: { ...feature.properties, [FROM]: id } })),
  );
  return { type: 'FeatureCollection', features };
}

/**
 * Nearer than this the map enlarges what it has. Each change of the data goes to every tile in view: at street level they
 * would be twenty, ten times a second for the beginning of a route.
 */
const FINEST_TILES = 14;

export function batchSource(batch: Batch): GeoJSONSourceSpecification {
  return { type: 'geojson', data: batchData(batch), maxzoom: FINEST_TILES };
}

/** The same object for the same layer, so that an unchanged one is known by its identity. */
const found = new WeakMap<Layer, Layer>();

/** The layer as it draws its shapes from their batch. */
export function layerInBatch(layer: Layer, sources: ReadonlyMap<string, DeclaredSource>): Layer {
  const { source = '' } = layer;
  const declared = sources.get(source);
  if (!declared) return layer;
  const known = found.get(layer);
  if (known) return known;
  const isOwn: ExpressionSpecification = ['==', ['get', FROM], source];
  const own = 'filter' in layer && layer.filter;
  const filter = (own ? ['all', isOwn, own] : isOwn) as FilterSpecification;
  const result = { ...layer, source: `declared-${declared.batch}`, filter } as Layer;
  found.set(layer, result);
  return result;
}

/** As it was declared. */
export function declaredProperties(properties: Feature['properties']): Feature['properties'] {
  const { [FROM]: _, ...declared } = properties ?? {};
  return declared;
}
