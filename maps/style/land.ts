/*
 * Builds the ground of the map, from the background up to the flat buildings, and separately the
 * layer of raised ones, so that the caller can place it elsewhere in the stack. Layers paint in
 * list order: greenery covers built-up land, water covers both, and paved areas and buildings come
 * on top. The two zoom constants tie the flat and the raised buildings together.
 */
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
/**
 * `BUILDING_GLASS` at opacity 0.65 over `BUILT_UP` comes out as this colour, before lighting: for
 * red, 0.65 × 209 + 0.35 × 240 is about 220. Changing one of the three, or the opacity in
 * `raisedBuildings`, breaks the match.
 */
const BUILDING = '#dcd6ca';
const BUILDING_EDGE = '#c9c1b3';
/** Through the glass of raised buildings it looks like `BUILDING`. */
const BUILDING_GLASS = '#d1cabb';
const PAVED = '#ffffff';

/** Buildings rise from one zoom to the next; there the flat ones end, which would show through the walls. */
const RISING_ZOOM = 15;
/**
 * `maxzoom` itself is excluded, so the flat layer is gone exactly where the raised one reaches its
 * full height.
 */
const RISEN_ZOOM = 16;

/**
 * The background has no source and so can't go through `layer`. Widths that depend on the class
 * are worked out at each stop: at zoom 14 a river is 3 wide, a canal 2.4 and other waterways 1.2.
 */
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
      maxzoom: RISEN_ZOOM,
      paint: {
        'fill-color': BUILDING,
        'fill-outline-color': BUILDING_EDGE,
        'fill-opacity': ['interpolate', ['linear'], ['zoom'], 13, 0, 14, 1],
      },
    }),
  ];
}

export function raisedBuildings(): LayerSpecification {
  // Halfway, at zoom 15.5, a building of 12 metres stands 6 high with an opacity of 0.325. The
  // value may be an expression on the feature, as the heights are, because it sits inside the
  // interpolation over the zoom.
  const rising = (value: unknown) =>
    ['interpolate', ['linear'], ['zoom'], RISING_ZOOM, 0, RISEN_ZOOM, value] as never;
  return layer('fill-extrusion', 'building-3d', 'building', {
    minzoom: RISING_ZOOM,
    filter: all(['!=', ['get', 'hide_3d'], true]),
    paint: {
      'fill-extrusion-color': BUILDING_GLASS,
      'fill-extrusion-height': rising(['coalesce', ['get', 'render_height'], 0]),
      'fill-extrusion-base': rising(['coalesce', ['get', 'render_min_height'], 0]),
      // Streets behind houses stay visible on a tilted map.
      'fill-extrusion-opacity': rising(0.65),
    },
  });
}

/**
 * A class that no call names gets no fill, and what lies below it stays visible.
 */
function area(id: string, data: string, classes: string[], color: string): LayerSpecification {
  return layer('fill', id, data, { filter: isOneOf('class', classes), paint: { 'fill-color': color } });
}
