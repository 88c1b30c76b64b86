import type { Feature, FeatureCollection, Geometry, LineString, Point, Polygon, Position } from 'geojson';
import { deg } from '../nav/geo/angle';
import type { LatLon } from '../nav/geo/frame';
import { circlePolygon, destinationAtBearing } from '../nav/geo/geodesy';
import type { MapMatchCluster } from '../nav/mapmatch/particles/output';
import type { RouteAlternative } from '../services/routing/routeSnapshot';

/** Always the same object, so that a source without anything to show is never sent to the map again. */
export const NOTHING: FeatureCollection<never> = { type: 'FeatureCollection', features: [] };

export function collect<Shape extends Geometry, Properties>(
  features: Feature<Shape, Properties>[],
): FeatureCollection<Shape, Properties> {
  return { type: 'FeatureCollection', features };
}

/** GeoJSON's order is the other way round. */
export function toPosition({ lat, lon }: LatLon): Position {
  return [lon, lat];
}

/** One point for each place, with what `describe` tells of it. */
export function pointFeatures<Place extends LatLon, Properties = null>(
  places: readonly Place[],
  describe?: (place: Place, index: number) => Properties,
): FeatureCollection<Point, Properties> {
  return collect(
    places.map((place, index) => ({
      type: 'Feature',
      properties: (describe?.(place, index) ?? null) as Properties,
      geometry: { type: 'Point', coordinates: toPosition(place) },
    })),
  );
}

export function lineFeature<Properties>(
  coordinates: Position[],
  properties: Properties,
): Feature<LineString, Properties> {
  return { type: 'Feature', properties, geometry: { type: 'LineString', coordinates } };
}

export interface Sector {
  /** The middle of it. */
  bearingRad: number;
  halfAngleRad: number;
  radiusM: number;
}

/** A piece of a pie on the ground, its tip at `apex`. */
export function sectorFeature(
  apex: LatLon,
  { bearingRad, halfAngleRad, radiusM }: Sector,
): Feature<Polygon, null> {
  const steps = Math.max(8, Math.round(deg(halfAngleRad) / 4));
  const arc = Array.from({ length: steps + 1 }, (_, i) =>
    destinationAtBearing(apex, bearingRad + halfAngleRad * ((2 * i) / steps - 1), radiusM),
  );
  const ring = [apex, ...arc, apex].map(toPosition);
  return { type: 'Feature', properties: null, geometry: { type: 'Polygon', coordinates: [ring] } };
}

/** The lines of the alternatives; `index` is the place in their list. */
export function alternativeLines(alternatives: readonly RouteAlternative[]): FeatureCollection<LineString> {
  return collect(
    alternatives.map(({ plan }, index) => lineFeature(plan.coordinates.map(toPosition), { index })),
  );
}

const SMALLEST_RING_M = 3;

/** Where the map matcher sees the car: a ring as wide as each cluster, and its share above the ring. */
export function hypothesisFeatures(clusters: readonly MapMatchCluster[]): {
  rings: FeatureCollection<Polygon>;
  labels: FeatureCollection<Point>;
} {
  const radius = ({ spreadM }: MapMatchCluster) => Math.max(SMALLEST_RING_M, spreadM);
  const tops = clusters.map(cluster => ({
    ...destinationAtBearing(cluster, 0, radius(cluster)),
    label: `${Math.round(cluster.weight * 100)}%`,
  }));
  return {
    rings: collect(clusters.map(cluster => circlePolygon(cluster, radius(cluster), 32))),
    labels: pointFeatures(tops, ({ label }) => ({ label })),
  };
}
