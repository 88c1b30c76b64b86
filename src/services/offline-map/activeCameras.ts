import type { InstalledCameras } from '../../nav/speed/cameraSource';
import { CameraIndex } from '../../nav/speed/cameras/cameraIndex';
import { parseCameras } from '../../nav/speed/cameras/camerasFile';
import * as files from '../../platform/files';
import { activeCamerasFile, commonKey } from './activeFiles';
import type { InstalledMaps } from './installedMaps';
import { getMapPacks } from './mapPackStore';

let cached: InstalledCameras | null = null;
/** Not tried again until other common files are installed. */
let failedKey: string | null = null;

/** The speed cameras of the installed maps, or null without any. They stay the same object until the release changes. */
export function activeCameras(installed: InstalledMaps = getMapPacks().installed): InstalledCameras | null {
  const key = commonKey(installed);
  if (key === null || key === failedKey) return null;
  if (cached?.key === key) return cached;
  cached = null;
  try {
    const active = activeCamerasFile(installed);
    if (active) cached = { key, index: new CameraIndex(parseCameras(files.readText(active.file))) };
  } catch (error) {
    console.warn(`speed cameras: ${(error as Error).message}`);
  }
  failedKey = cached ? null : key;
  return cached;
}
