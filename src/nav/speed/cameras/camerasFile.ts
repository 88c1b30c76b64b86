import { rad } from '../../geo/angle';
import type { SpeedCamera } from '../speedAhead';

export const CAMERAS_FORMAT = 1;

/** Latitude, longitude, heading of the watched traffic or −1, limit in km/h or 0, `CameraFlag` bits. */
export type CameraRow = [lat: number, lon: number, bearingDeg: number, limitKph: number, flags: number];

/** The app reads `listed`; the others tell whoever looks into the file where a camera comes from. */
export const CameraFlag = { osm: 1, listed: 2, madeUp: 4 } as const;

/** Reads the cameras file. Fails on text that is not JSON; another format holds no cameras for us. */
export function parseCameras(text: string): SpeedCamera[] {
  const file = JSON.parse(text) as { format?: unknown; cameras?: unknown } | null;
  if (file?.format !== CAMERAS_FORMAT || !Array.isArray(file.cameras)) return [];
  return (file.cameras as CameraRow[]).map(([lat, lon, bearingDeg, limitKph, flags], id) => ({
    id,
    lat,
    lon,
    ...(bearingDeg >= 0 && { bearingRad: rad(bearingDeg) }),
    ...(limitKph > 0 && { limitKph }),
    listed: (flags & CameraFlag.listed) !== 0,
  }));
}
