import type { SpeedCamera } from '../speedAhead';

const CAMERAS_FORMAT = 1;
/** The camera stands in the official list. */
const LISTED = 2;

type CameraRow = [lat: number, lon: number, bearingDeg: number, limitKph: number, flags: number];

/** Reads the cameras file. Fails on text that is not JSON; another format holds no cameras for us. */
export function parseCameras(text: string): SpeedCamera[] {
  const file = JSON.parse(text) as { format?: unknown; cameras?: unknown } | null;
  if (file?.format !== CAMERAS_FORMAT || !Array.isArray(file.cameras)) return [];
  return (file.cameras as CameraRow[]).map(([lat, lon, bearingDeg, limitKph, flags], id) => ({
    id,
    lat,
    lon,
    ...(bearingDeg >= 0 && { bearingRad: (bearingDeg * Math.PI) / 180 }),
    ...(limitKph > 0 && { limitKph }),
    listed: (flags & LISTED) !== 0,
  }));
}
