import { fromGeojsonVt } from '@maplibre/vt-pbf';
import type { Feature } from 'geojson';
import GeoJSONVT, { type LegacyFeature } from 'geojson-vt';
import type { Tile } from './archive';
import type { TileFeature } from './feature';

/** Deeper zooms show the tiles of this one enlarged: a step of its grid is under half a metre. */
export const MAX_ZOOM = 14;

/** Cuts features into tiles. Shapes get simpler towards the low zooms, and specks disappear. */
export function* cutTiles(features: TileFeature[]): Generator<Tile> {
  const index = new GeoJSONVT(
    {
      type: 'FeatureCollection',
      features: features.map(
        ({ geometry, properties }, id): Feature => ({ type: 'Feature', id, geometry, properties }),
      ),
    },
    { maxZoom: MAX_ZOOM, indexMaxZoom: MAX_ZOOM, indexMaxPoints: 0 },
  );
  for (const { z, x, y } of index.tileCoords) {
    const layers: Record<string, { features: LegacyFeature[] }> = {};
    for (const { id, ...piece } of index.getTile(z, x, y)?.features ?? []) {
      const { layer, minZoom } = features[id as number];
      if (z < minZoom) continue;
      layers[layer] ??= { features: [] };
      layers[layer].features.push(piece);
    }
    if (Object.keys(layers).length > 0) {
      yield { z, x, y, data: fromGeojsonVt(layers, { version: 2, extent: 4096 }) };
    }
  }
}
