import type { InstalledCameras } from '../../nav/speed/cameraSource';
import { CameraIndex } from '../../nav/speed/cameras/cameraIndex';
import { parseCameras } from '../../nav/speed/cameras/camerasFile';
import * as files from '../../platform/files';
import { activeCamerasFile, commonKey } from './activeFiles';
import { HeldRelease } from './heldRelease';
import type { InstalledMaps } from './installedMaps';
import type { MapPackStore } from './mapPackStore';

export class ActiveCameras {
  private readonly held = new HeldRelease<InstalledCameras>();

  constructor(private readonly packs: MapPackStore) {}

  /** The speed cameras of the installed maps, or null without any. They stay the same object until the release changes. */
  readonly activeCameras = (installed = this.packs.getMapPacks().installed): InstalledCameras | null => {
    const key = commonKey(installed);
    return this.held.of(key === null ? null : { key }, () => readCameras(installed));
  };
}

function readCameras(installed: InstalledMaps): InstalledCameras | null {
  try {
    const active = activeCamerasFile(installed);
    return active && { key: active.key, index: new CameraIndex(parseCameras(files.readText(active.file))) };
  } catch (error) {
    console.warn(`speed cameras: ${(error as Error).message}`);
    return null;
  }
}
