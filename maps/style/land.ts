import type { LayerSpecification } from '@maplibre/maplibre-gl-style-spec';
import { all, growing, isOneOf, layer } from './layers';

const LAND = '#f5f3ee';
const BUILT_UP = '#f0ede6';
const WORKS = '#ebe8e3';
const CAMPUS = '#f1ebdd';
const GRASS = '#dcebcd';
const PARK = '#cfe6bd';
const WOOD = '#c3deb2';
const SAND = '#f3e9c9';
const WATER = '#a6cdee';
const BUILDING = '#dcd6ca';
const BUILDING_EDGE = '#c9c1b3';
const PAVED = '#ffffff';

/** From this zoom on buildings rise, and the flat ones end. */
const RAISED_ZOOM = 15;

export function landLayers(): LayerSpecification[] {
  return [
    { id: 'background', type: 'background', paint: { 'background-color': LAND } },
    area('landuse_residential', 'landuse', ['residential'], BUILT_UP),
    area('landuse_works', 'landuse', ['industrial', 'railway', 'quarry', 'military'], WORKS),
    area('landuse_business', 'landuse', ['commercial', 'retail'], BUILT_UP),
    area('landuse_campus', 'landuse', ['school', 'university', 'hospital'], CAMPUS),
    area('landcover_farmland', 'landcover', ['farmland'], '#f4f2e4'),
    area('landcover_sand', 'landcover', ['sand', 'rock'], SAND),
    area('landcover_grass', 'landcover', ['grass', 'wetland'], GRASS),
    area('landuse_cemetery', 'landuse', ['cemetery'], GRASS),
    layer('fill', 'park', 'park', { paint: { 'fill-color': PARK } }),
    layer('fill', 'landcover_park', 'landcover', {
      filter: isOneOf('subclass', ['park', 'garden']),
      paint: { 'fill-color': PARK },
    }),
    area('landcover_wood', 'landcover', ['wood'], WOOD),
    area('landuse_sports', 'landuse', ['stadium', 'pitch', 'playground'], '#cde5cb'),
    layer('line', 'waterway', 'waterway', {
      filter: ['!=', ['get', 'brunnel'], 'tunnel'],
      layout: { 'line-cap': 'round', 'line-join': 'round' },
      paint: {
        'line-color': WATER,
        'line-width': growing({ 9: 1, 14: 3, 18: 12 }, width => [
          'match',
          ['get', 'class'],
          'river',
          width,
          'canal',
          width * 0.8,
          width * 0.4,
        ]),
      },
    }),
    layer('fill', 'water', 'water', { paint: { 'fill-color': WATER } }),
    layer('fill', 'aeroway_area', 'aeroway', {
      filter: ['==', ['geometry-type'], 'Polygon'],
      paint: { 'fill-color': PAVED },
    }),
    layer('line', 'aeroway_tracks', 'aeroway', {
      filter: ['==', ['geometry-type'], 'LineString'],
      paint: {
        'line-color': PAVED,
        'line-width': growing({ 10: 2, 14: 14, 18: 120 }, width => [
          'match',
          ['get', 'class'],
          'runway',
          width,
          width * 0.4,
        ]),
      },
    }),
    layer('fill', 'road_plaza', 'transportation', {
      filter: ['==', ['geometry-type'], 'Polygon'],
      paint: { 'fill-color': PAVED },
    }),
    layer('fill', 'building', 'building', {
      minzoom: 13,
      maxzoom: RAISED_ZOOM,
      paint: {
        'fill-color': BUILDING,
        'fill-outline-color': BUILDING_EDGE,
        'fill-opacity': ['interpolate', ['linear'], ['zoom'], 13, 0, 14, 1],
      },
    }),
  ];
}

export function raisedBuildings(): LayerSpecification {
  const rising = (property: string) =>
    [
      'interpolate',
      ['linear'],
      ['zoom'],
      RAISED_ZOOM,
      0,
      RAISED_ZOOM + 1,
      ['coalesce', ['get', property], 0],
    ] as never;
  return layer('fill-extrusion', 'building-3d', 'building', {
    minzoom: RAISED_ZOOM,
    filter: all(['!=', ['get', 'hide_3d'], true]),
    paint: {
      'fill-extrusion-color': BUILDING,
      'fill-extrusion-height': rising('render_height'),
      'fill-extrusion-base': rising('render_min_height'),
      // Streets behind houses stay visible on a tilted map.
      'fill-extrusion-opacity': 0.65,
    },
  });
}

function area(id: string, data: string, classes: string[], color: string): LayerSpecification {
  return layer('fill', id, data, { filter: isOneOf('class', classes), paint: { 'fill-color': color } });
}
