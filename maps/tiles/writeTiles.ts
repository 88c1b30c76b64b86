import { writeFileSync } from 'node:fs';
import type { Box, Extract } from '../osm/extract';
import { packArchive, type Tile } from './archive';
import { collectFeatures } from './collectFeatures';
import { cutTiles, MAX_ZOOM } from './cut';
import type { TileFeature } from './feature';

export interface TilesReport {
  tiles: number;
  bytes: number;
}

/** Writes the map within a box as a PMTiles archive of vector tiles in the OpenMapTiles schema. */
export function writeTiles(extract: Extract, box: Box, file: string): TilesReport {
  const features = collectFeatures(extract, box);
  const tiles: Tile[] = [...cutTiles(features)];
  const archive = packArchive(tiles, {
    box,
    minZoom: 0,
    maxZoom: MAX_ZOOM,
    metadata: { attribution: '© OpenStreetMap contributors', vector_layers: describeLayers(features) },
  });
  writeFileSync(file, archive);
  return { tiles: tiles.length, bytes: archive.length };
}

function describeLayers(features: TileFeature[]): { id: string; fields: Record<string, string> }[] {
  const layers: Record<string, Record<string, string>> = {};
  for (const { layer, properties } of features) {
    layers[layer] ??= {};
    for (const [key, value] of Object.entries(properties)) {
      if (value !== undefined) layers[layer][key] = typeof value === 'string' ? 'String' : 'Number';
    }
  }
  return Object.entries(layers).map(([id, fields]) => ({ id, fields }));
}
