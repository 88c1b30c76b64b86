declare module 'd3-geo-projection' {
  import type { GeoStreamWrapper } from 'd3-geo';
  import type { Geometry } from 'geojson';

  /** Null when nothing of the geometry is left. */
  export function geoProject(geometry: Geometry, projection: GeoStreamWrapper): Geometry | null;
}
