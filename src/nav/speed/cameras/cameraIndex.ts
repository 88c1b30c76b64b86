/*
 * Sorts cameras once into cells of latitude and longitude, then answers a radius query by visiting
 * the cells that its bounding box touches and measuring each camera there as on a flat plane.
 */
import { rad } from '../../geo/angle';
import { DEGREE_M, type LatLon } from '../../geo/frame';
import { cos } from '../../geo/portableMath';
import type { SpeedCamera } from '../speedAhead';

const CELL_DEG = 0.02;

/** Finds the cameras around a place. */
export class CameraIndex {
  private readonly cells = new Map<string, SpeedCamera[]>();

  constructor(readonly cameras: readonly SpeedCamera[]) {
    for (const camera of cameras) {
      const key = cellKey(cellOf(camera.lat), cellOf(camera.lon));
      const cell = this.cells.get(key);
      if (cell) cell.push(camera);
      else this.cells.set(key, [camera]);
    }
  }

  near({ lat, lon }: LatLon, radiusM: number): SpeedCamera[] {
    const cosLat = cos(rad(lat));
    const dLat = radiusM / DEGREE_M;
    // The cosine nears zero towards the poles; the floor of 0.1 keeps the box within ten times
    // `dLat`.
    const dLon = dLat / Math.max(cosLat, 0.1);
    const found: SpeedCamera[] = [];
    for (let row = cellOf(lat - dLat); row <= cellOf(lat + dLat); row++) {
      for (let column = cellOf(lon - dLon); column <= cellOf(lon + dLon); column++) {
        for (const camera of this.cells.get(cellKey(row, column)) ?? []) {
          const north = (camera.lat - lat) * DEGREE_M;
          const east = (camera.lon - lon) * DEGREE_M * cosLat;
          if (north * north + east * east <= radiusM * radiusM) found.push(camera);
        }
      }
    }
    // Grouped by cell, not sorted by distance.
    return found;
  }
}

function cellOf(degrees: number): number {
  // Rounds down, not towards zero: −0.01 falls in cell −1, 0.01 in cell 0.
  return Math.floor(degrees / CELL_DEG);
}

function cellKey(row: number, column: number): string {
  return `${row}:${column}`;
}
