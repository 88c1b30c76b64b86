/*
 * Builds map releases in memory. `contents` gives the texts, with the date in each common file so
 * that releases of different dates differ there. `makeRelease` turns them into bytes and a catalog
 * with their real sizes and MD5 sums, both using the same asset names.
 */
import { md5 } from 'hash-wasm';
import type { CatalogAsset, CommonFile, MapCatalog } from '../catalog';

export const ORIGIN = 'https://maps.test';

/** Texts of a release's files; a number stands for a file of so many bytes. */
export interface Contents {
  date: string;
  common: Record<string, string>;
  regions: Record<string, { tiles: string | number; graph?: string; search?: string }>;
}

export interface Release {
  catalog: Omit<MapCatalog, 'baseUrl'>;
  /** By asset name. */
  files: Record<string, Uint8Array>;
}

/** Small, but with a path that needs escaping and more files than are fetched at once. */
export function contents(date: string, regions: Contents['regions']): Contents {
  const glyphs = [0, 256, 512, 768, 1024, 1280].map(from => [
    `glyphs/Noto Sans/${from}.pbf`,
    `${date} ${from}`,
  ]);
  const common = {
    'style.json': JSON.stringify({ release: date, sprite: '{common}/sprite', tiles: 'pmtiles://{tiles}' }),
    'cameras.json': `cameras of ${date}`,
    'world.geojson': `world of ${date}`,
    ...Object.fromEntries(glyphs),
  };
  return { date, common, regions };
}

export async function makeRelease({ date, common, regions }: Contents): Promise<Release> {
  const files: Release['files'] = {};
  const add = async (asset: string, content: string | number): Promise<CatalogAsset> => {
    // A number gives bytes that depend on the tenth character of the date, the last digit in
    // `2026-01-01`: two dates that end alike get the same bytes for the same length. A shorter
    // date would give only zeros.
    const bytes =
      typeof content === 'string'
        ? new TextEncoder().encode(content)
        : Uint8Array.from({ length: content }, (_, i) => (i * i + date.charCodeAt(9)) % 253);
    files[asset] = bytes;
    return { asset, size: bytes.length, md5: await md5(bytes) };
  };

  const catalog: Release['catalog'] = { format: 2, osm_date: date, common: [], regions: [] };
  for (const [path, text] of Object.entries(common)) {
    // Slashes become dots, so `glyphs/Noto Sans/0.pbf` is the asset `common.glyphs.Noto
    // Sans.0.pbf`, which keeps its space.
    const file: CommonFile = { path, ...(await add(`common.${path.replaceAll('/', '.')}`, text)) };
    catalog.common.push(file);
  }
  for (const [region, { tiles, graph, search }] of Object.entries(regions)) {
    // An empty graph or search text still makes an asset of 0 bytes; only an undefined one leaves
    // the key out.
    catalog.regions.push({
      region,
      name: { uk: region, en: region },
      bounds: [22, 44, 40, 52],
      ...(await add(`${region}.pmtiles`, tiles)),
      ...(graph !== undefined && { graph: await add(`${region}.graph.bin`, graph) }),
      ...(search !== undefined && { search: await add(`${region}.search.bin`, search) }),
    });
  }
  return { catalog, files };
}
