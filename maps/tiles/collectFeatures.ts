import type { Geometry, Point } from 'geojson';
import polylabel from 'polylabel';
import { type Area, relationArea, wayArea } from '../osm/areas';
import type { Box, Extract, Position } from '../osm/extract';
import { describeArea, isPlaza } from './areaKinds';
import { boundsOf, clipper, ringArea } from './clipper';
import { areaRightOf } from './coast';
import type { Described, Tags, TileFeature } from './feature';
import { joinStreets } from './joinStreets';
import { describeLine } from './lineKinds';
import { namesOf } from './mapNames';
import { describePlace, describePoint } from './points';
import { rankPois } from './rank';
import { withRoomForName } from './room';

/** Everything of an extract that the map shows within a box, in the order in which it is drawn. */
export function collectFeatures(extract: Extract, box: Box): TileFeature[] {
  const found = [
    ...sea(extract, box),
    ...multipolygons(extract),
    ...joinStreets([...ways(extract)]),
    ...boundaries(extract),
    ...nodes(extract),
  ];
  const clip = clipper(box);
  const features = found.flatMap(feature => {
    const geometry = clip(feature.geometry);
    return geometry ? [withRoomForName({ ...feature, geometry }, box)] : [];
  });
  rankPois(features);
  return drawingOrder(features);
}

function* nodes({ nodes }: Extract): Generator<TileFeature> {
  for (let i = 0; i < nodes.count; i++) {
    if (!nodes.hasTags(i)) continue;
    const tags = nodes.tags(i);
    const geometry: Point = { type: 'Point', coordinates: nodes.position(i) };
    yield* located([...describePlace(tags), ...describePoint(tags)], geometry);
  }
}

function* ways(extract: Extract): Generator<TileFeature> {
  const { ways } = extract;
  const ringsOfOthers = untaggedOuterWays(extract);
  for (let i = 0; i < ways.count; i++) {
    if (!ways.hasTags(i)) continue;
    const tags = ways.tags(i);
    const area = ringsOfOthers.has(i) ? null : wayArea(extract, i);
    if (area) yield* describedArea(tags, area);
    const coordinates = ways.line(i);
    if (coordinates.length > 1 && !(area && isPlaza(tags))) {
      yield* located(describeLine(tags), { type: 'LineString', coordinates });
    }
  }
}

function* multipolygons(extract: Extract): Generator<TileFeature> {
  const { relations } = extract;
  for (let i = 0; i < relations.count; i++) {
    const tags = relations.tags(i);
    if (tags.type !== 'multipolygon' && tags.boundary !== 'national_park') continue;
    const area = relationArea(extract, i);
    if (area) yield* describedArea(isUntagged(tags) ? outerTags(extract, i) : tags, area);
  }
}

/** The way of old: a multipolygon without tags of its own, which its outer ways describe. */
function isUntagged(tags: Tags): boolean {
  return Object.keys(tags).every(key => key === 'type' || key === 'source' || key === 'created_by');
}

function outerTags({ ways, relations }: Extract, relation: number): Tags {
  const outer = relations.members[relation].filter(
    ({ kind, index, role }) => kind === 'way' && index >= 0 && role !== 'inner',
  );
  return Object.assign({}, ...outer.map(({ index }) => ways.tags(index)));
}

function untaggedOuterWays({ relations }: Extract): Set<number> {
  const found = new Set<number>();
  for (let i = 0; i < relations.count; i++) {
    const tags = relations.tags(i);
    if (tags.type !== 'multipolygon' || !isUntagged(tags)) continue;
    for (const { kind, index, role } of relations.members[i]) {
      if (kind === 'way' && role !== 'inner') found.add(index);
    }
  }
  return found;
}

function* describedArea(tags: Tags, area: Area): Generator<TileFeature> {
  const size = area.reduce((sum, [outer]) => sum + Math.abs(ringArea(outer)), 0);
  const minZoom = zoomForSize(size);
  yield* located(describeArea(tags, minZoom), { type: 'MultiPolygon', coordinates: area });

  const points = describePoint(tags);
  if (tags.natural === 'water' && tags.name) {
    const properties = { ...namesOf(tags), class: 'lake' };
    points.push({ layer: 'water_name', properties, minZoom: Math.max(9, minZoom + 2) });
  }
  if (points.length > 0) yield* located(points, { type: 'Point', coordinates: middleOf(area) });
}

/** The zoom at which an area of so many square degrees is a few points across. */
function zoomForSize(squareDegrees: number): number {
  const acrossAtZoom0 = (Math.sqrt(squareDegrees) / 360) * 512;
  return Math.min(14, Math.max(0, Math.ceil(Math.log2(4 / acrossAtZoom0))));
}

/** A point well inside the largest part, where a label fits best. */
function middleOf(area: Area): Position {
  const largest = area.reduce((a, b) => (Math.abs(ringArea(b[0])) > Math.abs(ringArea(a[0])) ? b : a));
  const [west, south, east, north] = boundsOf({ type: 'Polygon', coordinates: largest });
  const [lon, lat] = polylabel(largest, Math.max(east - west, north - south) / 50);
  return [lon, lat];
}

/** Borders of countries and oblasts. A way that bounds both counts for the higher one. */
function* boundaries({ relations, ways }: Extract): Generator<TileFeature> {
  const levels = new Map<number, number>();
  for (let i = 0; i < relations.count; i++) {
    const { boundary, admin_level } = relations.tags(i);
    const level = Number(admin_level);
    if (boundary !== 'administrative' || !(level >= 2 && level <= 4)) continue;
    for (const { kind, index } of relations.members[i]) {
      if (kind === 'way' && index >= 0) levels.set(index, Math.min(level, levels.get(index) ?? level));
    }
  }
  for (const [way, level] of levels) {
    const coordinates = ways.line(way);
    if (coordinates.length < 2) continue;
    const maritime = ways.tag(way, 'maritime') === 'yes' || ways.tag(way, 'natural') === 'coastline' ? 1 : 0;
    yield {
      layer: 'boundary',
      properties: { admin_level: level, maritime },
      minZoom: level === 2 ? 0 : 4,
      geometry: { type: 'LineString', coordinates },
    };
  }
}

function sea({ ways }: Extract, box: Box): TileFeature[] {
  const coastlines: Position[][] = [];
  for (let i = 0; i < ways.count; i++) {
    if (ways.tag(i, 'natural') === 'coastline') coastlines.push(ways.line(i));
  }
  const area = areaRightOf(coastlines, box);
  if (area.length === 0) return [];
  const geometry: Geometry = { type: 'MultiPolygon', coordinates: area };
  return [{ layer: 'water', properties: { class: 'ocean' }, minZoom: 0, geometry }];
}

function located(described: Described[], geometry: Geometry): TileFeature[] {
  return described.map(thing => ({ ...thing, geometry }));
}

/** Bridges over what they cross, and small areas over the large ones that they lie in. */
function drawingOrder(features: TileFeature[]): TileFeature[] {
  return features
    .map(feature => ({ feature, level: feature.level ?? 0, extent: extentOf(feature.geometry) }))
    .sort((a, b) => a.level - b.level || b.extent - a.extent)
    .map(({ feature }) => feature);
}

function extentOf(geometry: Geometry): number {
  if (geometry.type !== 'Polygon' && geometry.type !== 'MultiPolygon') return 0;
  const [west, south, east, north] = boundsOf(geometry);
  return (east - west) * (north - south);
}
