import type { Geometry } from 'geojson';

export type Tags = Record<string, string>;

/** What the tiles say of one thing on the map, in the OpenMapTiles schema. */
export interface Described {
  /** The source layer. */
  layer: string;
  properties: Record<string, string | number | boolean | undefined>;
  /** First zoom whose tiles have it. */
  minZoom: number;
  /** Within a layer, things of a higher level lie above those of a lower one. */
  level?: number;
}

export interface TileFeature extends Described {
  geometry: Geometry;
}
