import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mapStyle } from './style';
import { type Region, worldOutline } from './world/outline';

/**
 * Writes what all regions of a release share into a folder: the style, its glyphs and icons, and the world
 * around the regions.
 */
export function writeCommonFiles(folder: string, regions: Region[]): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'style.json'), JSON.stringify(mapStyle()));
  writeFileSync(join(folder, 'world.geojson'), JSON.stringify(worldOutline(regions)));
  cpSync(join(import.meta.dirname, 'glyphs'), join(folder, 'glyphs'), { recursive: true });
  cpSync(join(import.meta.dirname, 'sprite'), folder, { recursive: true });
}
