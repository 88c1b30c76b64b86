/*
 * Builds the lines of the traffic network, with borders on top. `roadLayers` stacks them by level,
 * tunnels first, then the ground, then bridges, by handing `deck`, `path` and `rails` a filter on
 * `brunnel`. In a deck, an entry of `ROADS` becomes two layers: a wider casing and, above it, the
 * road itself. The stops of its width also decide from which zoom it shows.
 */
import type { ExpressionFilterSpecification, LayerSpecification } from '@maplibre/maplibre-gl-style-spec';
import { all, growing, isOneOf, layer, type Stops } from './layers';

interface Road {
  id: string;
  classes: string[];
  color: string;
  casing: string;
  /** The road appears at the first zoom. */
  width: Stops;
}

/** From the least to the most important one, which lies on top where they meet. */
const ROADS: Road[] = [
  {
    id: 'service',
    classes: ['service', 'track', 'busway', 'raceway'],
    color: '#ffffff',
    casing: '#c9c1b2',
    width: { 14: 0.8, 16: 4, 18: 11, 20: 32 },
  },
  {
    id: 'minor',
    classes: ['minor'],
    color: '#ffffff',
    casing: '#a89f8f',
    width: { 12: 0.9, 14: 3.2, 16: 9, 18: 22, 20: 60 },
  },
  {
    id: 'secondary_tertiary',
    classes: ['secondary', 'tertiary'],
    color: '#fff2c2',
    casing: '#d3bd84',
    width: { 9: 0.6, 12: 2.4, 14: 5, 16: 13, 18: 28, 20: 74 },
  },
  {
    id: 'trunk_primary',
    classes: ['trunk', 'primary'],
    color: '#fcd980',
    casing: '#cf9a3a',
    width: { 5: 0.8, 9: 1.6, 12: 3.8, 14: 6.5, 16: 16, 18: 34, 20: 88 },
  },
  {
    id: 'motorway',
    classes: ['motorway'],
    color: '#f7ad5c',
    casing: '#c0702a',
    width: { 4: 0.8, 9: 2.4, 12: 4.4, 14: 7, 16: 17, 18: 36, 20: 92 },
  },
];

/** The casing's width on each side. Far out it is a hint, so that dense streets don't turn grey. */
const CASING: Stops = { 12: 0.3, 14: 0.8, 16: 1.1, 18: 1.4, 20: 1.6 };
/**
 * Ramps get this share of the road's width, but the full casing.
 */
const RAMP_SHARE = 0.6;
/**
 * The source layer holds areas too, such as plazas, whose outlines would otherwise be drawn as
 * roads.
 */
const IS_LINE: ExpressionFilterSpecification = ['==', ['geometry-type'], 'LineString'];

export function roadLayers(): LayerSpecification[] {
  const inTunnel: ExpressionFilterSpecification = ['==', ['get', 'brunnel'], 'tunnel'];
  const onBridge: ExpressionFilterSpecification = ['==', ['get', 'brunnel'], 'bridge'];
  const onGround = all(['!', inTunnel], ['!', onBridge]);
  // Bridges come late so that they cross over what lies on the ground, rails included. Paths on
  // the ground come before its roads, which cover them where they meet. The `road` filter of
  // `path` and `rails` leaves out bridges alone, so paths in tunnels are drawn with those on the
  // ground.
  return [
    ...deck('tunnel', inTunnel),
    ferry(),
    path('road', ['!', onBridge]),
    ...deck('road', onGround),
    ...rails('road', ['!', onBridge]),
    ...deck('bridge', onBridge),
    path('bridge', onBridge),
    ...rails('bridge', onBridge),
    ...boundaries(),
  ];
}

/** All casings lie under all roads, so that roads of one level open into each other. */
function deck(
  prefix: 'tunnel' | 'road' | 'bridge',
  where: ExpressionFilterSpecification,
): LayerSpecification[] {
  const inTunnel = prefix === 'tunnel';
  // Casings wait for zoom 11 even where the road shows earlier: a motorway starts at 4 and its
  // casing at 11, while minor streets have both from 12. On bridges and in tunnels the casing ends
  // flat, since a round end would reach over the road that continues there.
  return [
    ...ROADS.map(({ id, classes, casing, width }) =>
      layer('line', `${prefix}_${id}_casing`, 'transportation', {
        minzoom: Math.max(firstZoom(width), 11),
        filter: all(IS_LINE, isOneOf('class', classes), where),
        layout: { 'line-cap': prefix === 'road' ? 'round' : 'butt', 'line-join': 'round' },
        paint: {
          'line-color': casing,
          'line-width': roadWidth(width, true),
          ...(inTunnel && { 'line-dasharray': [1, 0.5], 'line-opacity': 0.6 }),
        },
      }),
    ),
    ...ROADS.map(({ id, classes, color, width }) =>
      layer('line', `${prefix}_${id}`, 'transportation', {
        minzoom: firstZoom(width),
        filter: all(IS_LINE, isOneOf('class', classes), where),
        layout: { 'line-cap': 'round', 'line-join': 'round' },
        paint: {
          'line-color': color,
          'line-width': roadWidth(width, false),
          ...(inTunnel && { 'line-opacity': 0.5 }),
        },
      }),
    ),
  ];
}

function firstZoom(stops: Stops): number {
  return Math.min(...Object.keys(stops).map(Number));
}

function roadWidth(stops: Stops, cased: boolean) {
  return growing(stops, (width, zoom) => {
    // Twice, for both sides: a minor street at zoom 16 is 9 + 2 × 1.1 = 11.2 wide with its casing,
    // and as a ramp 5.4 + 2.2 = 7.6. A zoom missing from `CASING` counts as 0, as the stops below
    // 12 do. A new stop at 13 in `ROADS` would need an entry there too, or the casing would vanish
    // around it.
    const casing = cased ? 2 * (CASING[zoom] ?? 0) : 0;
    return ['case', ['==', ['get', 'ramp'], 1], width * RAMP_SHARE + casing, width + casing];
  });
}

function path(prefix: string, where: ExpressionFilterSpecification): LayerSpecification {
  // Pedestrian streets are 2.5 times as wide as other paths: 10 instead of 4 at zoom 18.
  return layer('line', `${prefix}_path`, 'transportation', {
    minzoom: 15,
    filter: all(IS_LINE, ['==', ['get', 'class'], 'path'], where),
    layout: { 'line-cap': 'round', 'line-join': 'round' },
    paint: {
      'line-color': '#ffffff',
      'line-width': growing({ 15: 1, 18: 4, 20: 10 }, width => [
        'match',
        ['get', 'subclass'],
        'pedestrian',
        width * 2.5,
        width,
      ]),
    },
  });
}

function rails(prefix: string, where: ExpressionFilterSpecification): LayerSpecification[] {
  // The filter of the `road` call lets tunnels through; this keeps their rails off the map.
  const overground: ExpressionFilterSpecification = ['!=', ['get', 'brunnel'], 'tunnel'];
  // The ties are a second line, wider than the rail and dashed. Dashes count in line widths: at
  // zoom 15 a width of 4 gives bars 0.8 long with gaps of 7.2. Tracks with a `service` value are
  // half as wide and have no ties.
  return [
    layer('line', `${prefix}_rail`, 'transportation', {
      minzoom: 10,
      filter: all(['==', ['get', 'class'], 'rail'], overground, where),
      paint: {
        'line-color': '#b5b0a8',
        'line-width': growing({ 10: 0.7, 14: 1.4, 18: 4 }, width => [
          'case',
          ['has', 'service'],
          width * 0.5,
          width,
        ]),
      },
    }),
    layer('line', `${prefix}_rail_ties`, 'transportation', {
      minzoom: 15,
      filter: all(['==', ['get', 'class'], 'rail'], overground, where, ['!', ['has', 'service']]),
      paint: {
        'line-color': '#b5b0a8',
        'line-width': growing({ 15: 4, 18: 9 }),
        'line-dasharray': [0.2, 1.8],
      },
    }),
    layer('line', `${prefix}_tram_transit`, 'transportation', {
      minzoom: 15,
      filter: all(['==', ['get', 'class'], 'transit'], overground, where),
      paint: {
        'line-color': '#c6c1b8',
        'line-width': growing({ 15: 0.8, 18: 2 }),
      },
    }),
  ];
}

function ferry(): LayerSpecification {
  return layer('line', 'waterway_ferry', 'transportation', {
    filter: ['==', ['get', 'class'], 'ferry'],
    paint: { 'line-color': '#7fa9cf', 'line-width': 1.2, 'line-dasharray': [4, 3] },
  });
}

function boundaries(): LayerSpecification[] {
  const level = ['get', 'admin_level'] as never;
  // A border without the property passes too, since null differs from 1.
  const onLand: ExpressionFilterSpecification = ['!=', ['get', 'maritime'], 1];
  // Level 2 comes after levels 3 and 4 and so covers them where both run along the same line.
  return [
    layer('line', 'boundary_3', 'boundary', {
      minzoom: 5,
      filter: all(['>=', level, 3], ['<=', level, 4], onLand),
      paint: { 'line-color': '#a79fb5', 'line-width': 1, 'line-dasharray': [4, 2] },
    }),
    layer('line', 'boundary_2', 'boundary', {
      filter: all(['==', level, 2], onLand),
      layout: { 'line-cap': 'round', 'line-join': 'round' },
      paint: {
        'line-color': '#8d83a3',
        'line-width': growing({ 3: 1, 8: 2, 14: 3.5 }),
      },
    }),
  ];
}
