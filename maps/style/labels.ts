/*
 * Builds the symbol layers that carry the map's texts and icons. MapLibre gives room to symbols
 * from the top layer down, so where two collide, the later one in the list wins: countries get
 * their place first and house numbers last. The functions set zooms, filters and looks through
 * `layer`, and share the inks and the expressions for name and rank. Icon names refer to images in
 * the sprite.
 */
import type {
  ExpressionFilterSpecification,
  ExpressionSpecification,
  LayerSpecification,
} from '@maplibre/maplibre-gl-style-spec';
import { all, growing, isOneOf, layer, type Stops } from './layers';

const REGULAR = ['noto-sans-regular'];
const BOLD = ['noto-sans-bold'];
const INK = '#2b2926';
const QUIET_INK = '#5f5a52';
const WATER_INK = '#3f6f9c';
const HALO = 'rgba(255,255,255,0.9)';

// The app puts its own choice of languages in place of names that mention "name:nonlatin".
const NAME: ExpressionSpecification = ['coalesce', ['get', 'name:nonlatin'], ['get', 'name']];

/**
 * Within a layer the lowest value is placed first. Features without a rank count as 99 and so give
 * way to those with a lower one.
 */
const BY_RANK: ExpressionSpecification = ['coalesce', ['get', 'rank'], 99];

/**
 * Minor street names come before the places of interest and major ones after them, so a shop may
 * push out the name of a lane but not that of a main road.
 */
export function labelLayers(): LayerSpecification[] {
  return [
    houseNumbers(),
    oneWayArrows(),
    ...waterNames(),
    streetNames('road_label_minor', ['minor', 'service', 'track'], 14, { 14: 12, 16: 15, 18: 18 }),
    ...pois(),
    streetNames('road_label_major', ['motorway', 'trunk', 'primary', 'secondary', 'tertiary'], 12, {
      12: 12.5,
      14: 14.5,
      16: 17,
      18: 21,
    }),
    shields(),
    airport(),
    ...places(),
  ];
}

/** The app draws the route right below this layer, and near the car it puts numbers of its own in its place. */
function houseNumbers(): LayerSpecification {
  return layer('symbol', 'housenumber', 'housenumber', {
    minzoom: 16,
    layout: {
      'text-field': ['get', 'housenumber'],
      'text-font': REGULAR,
      'text-size': ['interpolate', ['linear'], ['zoom'], 16, 10, 18, 12, 20, 14],
      // Far out, a few numbers tell which way they run.
      'text-padding': ['interpolate', ['linear'], ['zoom'], 16, 30, 17, 8, 18, 2],
    },
    // The smallest texts of all, on houses that aren't white: in sunlight a lighter grey would be gone.
    paint: { 'text-color': '#38332c', 'text-halo-color': 'rgba(255,255,255,0.6)', 'text-halo-width': 1 },
  });
}

/**
 * The tiles give 1 for traffic in the direction in which the line is drawn and -1 for the
 * opposite, where the arrow is turned by 180 degrees. Other values get no arrow. The image of 19
 * points is about 14 wide at zoom 16 and 25 at zoom 19.
 */
function oneWayArrows(): LayerSpecification {
  return layer('symbol', 'road_one_way', 'transportation', {
    minzoom: 16,
    filter: all(
      isOneOf('class', ['motorway', 'trunk', 'primary', 'secondary', 'tertiary', 'minor', 'service']),
      ['in', ['get', 'oneway'], ['literal', [1, -1]]],
    ),
    layout: {
      'symbol-placement': 'line',
      'symbol-spacing': 220,
      'icon-image': 'arrow',
      'icon-rotate': ['case', ['==', ['get', 'oneway'], -1], 180, 0],
      'icon-rotation-alignment': 'map',
      'icon-size': growing({ 16: 0.75, 19: 1.3 }),
      'icon-padding': 0,
    },
  });
}

function waterNames(): LayerSpecification[] {
  const look = {
    paint: { 'text-color': WATER_INK, 'text-halo-color': 'rgba(255,255,255,0.7)', 'text-halo-width': 1 },
  };
  return [
    layer('symbol', 'waterway_line_label', 'waterway', {
      minzoom: 13,
      filter: ['has', 'name'],
      layout: {
        'symbol-placement': 'line',
        'symbol-spacing': 400,
        'text-field': NAME,
        'text-font': REGULAR,
        'text-size': 12,
        'text-letter-spacing': 0.1,
      },
      ...look,
    }),
    layer('symbol', 'water_name_point_label', 'water_name', {
      layout: { 'text-field': NAME, 'text-font': REGULAR, 'text-size': 13, 'text-max-width': 6 },
      ...look,
    }),
  ];
}

/**
 * Names repeat along the street and bend with it. In both calls `minzoom` is the lowest stop of
 * `size`. Between stops the size grows exponentially: minor streets have 12 at zoom 14 and 15 at
 * zoom 16, but 13.25 at zoom 15, not 13.5.
 */
function streetNames(id: string, classes: string[], minzoom: number, size: Stops): LayerSpecification {
  return layer('symbol', id, 'transportation_name', {
    minzoom,
    filter: all(isOneOf('class', classes), ['has', 'name']),
    layout: {
      'symbol-placement': 'line',
      // Close enough that a street in view seldom has none.
      'symbol-spacing': 120,
      'text-field': NAME,
      'text-font': REGULAR,
      'text-size': growing(size),
      'text-rotation-alignment': 'map',
      'text-max-angle': 45,
      'text-padding': 2,
    },
    paint: { 'text-color': INK, 'text-halo-color': HALO, 'text-halo-width': 1.6 },
  });
}

/**
 * Below zoom 11 a shield stands at a single point of the road; from 11 on it repeats along the
 * line. `icon-text-fit` stretches the image around the number within the ranges from the sprite's
 * index, so that the corners keep their shape.
 */
function shields(): LayerSpecification {
  return layer('symbol', 'road_shield', 'transportation_name', {
    minzoom: 8,
    filter: all(['has', 'ref'], isOneOf('class', ['motorway', 'trunk', 'primary', 'secondary'])),
    layout: {
      'symbol-placement': ['step', ['zoom'], 'point', 11, 'line'],
      'symbol-spacing': 450,
      'text-field': ['get', 'ref'],
      'text-font': BOLD,
      'text-size': 11,
      'text-rotation-alignment': 'viewport',
      'icon-image': 'shield',
      'icon-text-fit': 'both',
      'icon-rotation-alignment': 'viewport',
      'text-padding': 20,
    },
    paint: { 'text-color': '#ffffff' },
  });
}

/**
 * Splits places by rank so that none falls into two layers: below 7 from zoom 16, 7 up to 20 from
 * zoom 17, and the rest from zoom 18. Stops of public transport skip the ranks and show from 17.
 * Other places without a rank fail the comparisons and don't show.
 */
function pois(): LayerSpecification[] {
  const rank = ['get', 'rank'] as never;
  const transit: ExpressionFilterSpecification = isOneOf('class', ['railway', 'bus', 'ferry_terminal']);
  return [
    poi('poi_r20', 18, all(['>=', rank, 20], ['!', transit])),
    poi('poi_r7', 17, all(['>=', rank, 7], ['<', rank, 20], ['!', transit])),
    poi('poi_r1', 16, all(['<', rank, 7], ['!', transit])),
    poi('poi_transit', 17, transit),
  ];
}

/**
 * `image` gives null for a name that the sprite lacks, so the icon falls back from subclass to
 * class to the plain dot: a railway of subclass halt gets `railway`. The name starts 0.9 × 11.5,
 * about 10 points, below the centre, just clear of the badge's radius of 9.5. If it doesn't fit,
 * the icon stays without it.
 */
function poi(id: string, minzoom: number, filter: ExpressionFilterSpecification): LayerSpecification {
  return layer('symbol', id, 'poi', {
    minzoom,
    filter,
    layout: {
      'icon-image': [
        'coalesce',
        ['image', ['get', 'subclass']],
        ['image', ['get', 'class']],
        ['image', 'place'],
      ],
      'text-field': NAME,
      'text-font': REGULAR,
      'text-size': 11.5,
      'text-anchor': 'top',
      'text-offset': [0, 0.9],
      'text-max-width': 9,
      'text-optional': true,
      'text-padding': 6,
      // Far out, one filling station speaks for its neighbours.
      'icon-padding': ['interpolate', ['linear'], ['zoom'], 12, 30, 15, 4],
      'symbol-sort-key': BY_RANK,
    },
    paint: { 'text-color': QUIET_INK, 'text-halo-color': HALO, 'text-halo-width': 1.2 },
  });
}

function airport(): LayerSpecification {
  return layer('symbol', 'airport', 'aerodrome_label', {
    minzoom: 9,
    layout: {
      'icon-image': 'airport',
      'text-field': NAME,
      'text-font': REGULAR,
      'text-size': 12,
      'text-anchor': 'top',
      'text-offset': [0, 0.9],
      'text-max-width': 9,
      'text-optional': true,
    },
    paint: { 'text-color': QUIET_INK, 'text-halo-color': HALO, 'text-halo-width': 1.2 },
  });
}

interface Place {
  id: string;
  classes: string[];
  from: number;
  /**
   * The layer is already gone at this zoom: a city with 14 is last seen just below it.
   */
  until: number;
  size: Stops;
  font?: string[];
}

function places(): LayerSpecification[] {
  // From the least to the most important, since later layers get room first: a city pushes out a
  // town. A single stop, as for quarters, means one size throughout.
  const settlements: Place[] = [
    { id: 'label_quarter', classes: ['quarter', 'neighbourhood'], from: 13, until: 16, size: { 13: 11.5 } },
    { id: 'label_hamlet', classes: ['hamlet', 'isolated_dwelling'], from: 12, until: 17, size: { 12: 12 } },
    { id: 'label_island', classes: ['island'], from: 10, until: 15, size: { 10: 12 } },
    { id: 'label_suburb', classes: ['suburb'], from: 11, until: 15, size: { 11: 12.5, 15: 15 } },
    { id: 'label_village', classes: ['village'], from: 10, until: 16, size: { 10: 12, 15: 17 } },
    { id: 'label_town', classes: ['town'], from: 7, until: 16, size: { 7: 12, 14: 20 } },
    { id: 'label_city', classes: ['city'], from: 4, until: 14, size: { 4: 12, 8: 16, 13: 22 }, font: BOLD },
  ];
  return [
    ...settlements.map(settlement),
    // The app takes these three as patterns for the countries around the region.
    country({ id: 'label_country_3', rank: [5, 99], size: { 3: 10, 7: 16 } }),
    country({ id: 'label_country_2', rank: [3, 4], size: { 2: 11, 7: 18 } }),
    country({ id: 'label_country_1', rank: [0, 2], size: { 1: 12, 7: 20 } }),
  ];
}

function settlement({ id, classes, from, until, size, font = REGULAR }: Place): LayerSpecification {
  return layer('symbol', id, 'place', {
    minzoom: from,
    maxzoom: until,
    filter: isOneOf('class', classes),
    layout: {
      'text-field': NAME,
      'text-font': font,
      'text-size': growing(size),
      'text-max-width': 8,
      'symbol-sort-key': BY_RANK,
    },
    paint: { 'text-color': INK, 'text-halo-color': HALO, 'text-halo-width': 1.6 },
  });
}

interface Country {
  id: string;
  /**
   * Both ends count. The three ranges meet without overlap, so rank 4 belongs to `label_country_2`
   * and rank 5 to `label_country_3`.
   */
  rank: [lowest: number, highest: number];
  size: Stops;
}

/**
 * There is no `minzoom`: below its first stop the text keeps that stop's size. From zoom 9 on the
 * layer is gone.
 */
function country({ id, rank, size }: Country): LayerSpecification {
  return layer('symbol', id, 'place', {
    maxzoom: 9,
    filter: all(
      ['==', ['get', 'class'], 'country'],
      ['>=', ['get', 'rank'], rank[0]],
      ['<=', ['get', 'rank'], rank[1]],
    ),
    layout: { 'text-field': NAME, 'text-font': BOLD, 'text-size': growing(size), 'text-max-width': 6 },
    paint: { 'text-color': INK, 'text-halo-color': HALO, 'text-halo-width': 1.4 },
  });
}
