import { RAD_PER_DEG } from './angle';
import { cos } from './portableMath';

/** Mean radius of the sphere on which all plane geometry rests, in metres. */
export const EARTH_RADIUS_M = 6371000;

/** A degree of latitude on that sphere, in metres. */
export const DEGREE_M = 111_195;

/** A place in degrees, north and east positive. */
export interface LatLon {
  lat: number;
  lon: number;
}

/**
 * Flat east/north metres about an origin.
 *
 * The east scale is that of the origin's latitude, so a frame is true only near its origin: whoever drives
 * far from it makes a new one. Headings in the frame are atan2(Δe, Δn), clockwise from north.
 */
export class LocalFrame {
  readonly origin: Readonly<LatLon>;
  readonly cosLat: number;

  constructor(origin: LatLon) {
    this.origin = { lat: origin.lat, lon: origin.lon };
    this.cosLat = cos(origin.lat * RAD_PER_DEG);
  }

  // Every conversion to metres goes through east() and north(): a road's length must come out the same
  // whether its line was converted as a whole or one coordinate at a time.
  east(lon: number): number {
    return (lon - this.origin.lon) * RAD_PER_DEG * EARTH_RADIUS_M * this.cosLat;
  }

  north(lat: number): number {
    return (lat - this.origin.lat) * RAD_PER_DEG * EARTH_RADIUS_M;
  }

  toEnu(p: LatLon): [east: number, north: number] {
    return [this.east(p.lon), this.north(p.lat)];
  }

  /** Converts lon, lat, lon, lat, … into e, n, e, n, … at the same places of `out`. */
  toEnuArray(lonLat: ArrayLike<number>, out: { [index: number]: number }): void {
    for (let i = 0; i + 1 < lonLat.length; i += 2) {
      out[i] = this.east(lonLat[i]);
      out[i + 1] = this.north(lonLat[i + 1]);
    }
  }

  toCoordinate(east: number, north: number): LatLon {
    return {
      lat: this.origin.lat + north / (EARTH_RADIUS_M * RAD_PER_DEG),
      lon: this.origin.lon + east / (EARTH_RADIUS_M * RAD_PER_DEG * this.cosLat),
    };
  }
}
