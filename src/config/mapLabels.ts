/*
 * Reworks the label layers of a map style: adds house numbers, splits the places into those for
 * drivers and the rest, makes streets findable by touch, and sets the colour and language of
 * texts. Each step takes a style and returns one, so steps can be chained; withStreetLabels runs
 * four of them. Layers are recognised by their source layer or id, so renaming either in the pack
 * turns a step off without an error. Steps that add a layer look for its id first and add it only
 * once.
 */
import { LANGUAGES, type Language } from '../i18n/languages';
import { type MapStyle, mentions, narrowed, type StyleLayer, withLayers } from './mapStyle';

export const HOUSE_NUMBER_LAYER = 'housenumber';
export const HOUSE_NUMBER_MINZOOM = 15;
/** The numbers of roads, which lie above their names. */
export const ROAD_NUMBER_LAYER = 'road_shield';
/** First zoom of the places that don't matter to a driver. */
export const POI_MINZOOM = 16;

/**
 * Left out of the other places at every zoom. The driver layer has its own filter and doesn't
 * consult this list.
 */
export const HIDDEN_POI_CLASSES = [
  'waste_basket',
  'recycling',
  'playground',
  'pitch',
  'bicycle_parking',
  'shelter',
  'bollard',
  'information',
  'drinking_water',
];
export const HIDDEN_POI_SUBCLASSES = ['artwork'];
export const CAR_POI_CLASSES = ['fuel'];
/**
 * These count only together with the class `railway`; the same subclass under another class stays
 * with the other places.
 */
export const CAR_RAILWAY_SUBCLASSES = ['station', 'halt', 'subway'];

export const DRIVER_POI_LAYER = 'poi_driver';
/**
 * Built while the module loads, which works because isOneOf is a hoisted function declaration; as
 * a `const` further down it would not exist yet.
 */
export const DRIVER_POI_FILTER = [
  'any',
  isOneOf('class', CAR_POI_CLASSES),
  ['all', ['==', ['get', 'class'], 'railway'], isOneOf('subclass', CAR_RAILWAY_SUBCLASSES)],
];
/**
 * Excluding the driver's places here keeps them from being drawn twice, once by their own layer
 * and once by the others.
 */
const OTHER_POI_FILTER = [
  'all',
  ['!', isOneOf('class', HIDDEN_POI_CLASSES)],
  ['!', isOneOf('subclass', HIDDEN_POI_SUBCLASSES)],
  ['!', DRIVER_POI_FILTER],
];

/** A practically invisible layer of named streets, in which the map finds the street under a finger. */
export const STREET_PICK_LAYER = 'street-pick';

export const LIGHT_LABEL_COLOR = '#000';
const LIGHT_HALO_COLOR = 'rgba(255,255,255,0.9)';

/**
 * The calls run from the inside out: house numbers first, upright names last.
 */
export function withStreetLabels(style: MapStyle): MapStyle {
  return withUprightLineNames(withStreetPick(withPoisFromStreetLevel(withHouseNumbers(style))));
}

/** Puts house numbers above the buildings and below everything drawn after them. */
export function withHouseNumbers(style: MapStyle): MapStyle {
  if (style.layers.some(layer => layer.id === HOUSE_NUMBER_LAYER)) return style;
  const last = style.layers.findLastIndex(layer => layer['source-layer'] === 'building');
  // Without a building layer `last` is -1, the lookup gives undefined, and the next line returns
  // the style unchanged.
  const source = style.layers[last]?.source;
  if (typeof source !== 'string') return style;
  return { ...style, layers: style.layers.toSpliced(last + 1, 0, houseNumberLayer(source)) };
}

/**
 * The text size runs straight between its stops: at zoom 17 it is 11, halfway from 10 at 16 to 12
 * at 18.
 */
export function houseNumberLayer(source: string): StyleLayer {
  return {
    id: HOUSE_NUMBER_LAYER,
    type: 'symbol',
    source,
    'source-layer': 'housenumber',
    minzoom: HOUSE_NUMBER_MINZOOM,
    layout: {
      'text-field': ['get', 'housenumber'],
      'text-font': ['noto-sans-regular'],
      'text-size': ['interpolate', ['linear'], ['zoom'], 15, 9, 16, 10, 18, 12, 20, 14],
      'text-padding': 2,
    },
    paint: {
      'text-color': 'hsl(30,8%,27%)',
      'text-halo-color': 'hsla(35,8%,85%,0.9)',
      'text-halo-width': 1,
    },
  };
}

/** Shows what drivers look for from afar, other places from street level, and clutter never. */
export function withPoisFromStreetLevel(style: MapStyle): MapStyle {
  const hasDriverLayer = style.layers.some(layer => layer.id === DRIVER_POI_LAYER);
  return {
    ...style,
    layers: style.layers.flatMap(layer => {
      // The driver layer must be passed over: narrowed like the others, it would exclude just the
      // places it is there to show.
      if (layer['source-layer'] !== 'poi' || layer.id === DRIVER_POI_LAYER) return [layer];
      const other = narrowed(layer, OTHER_POI_FILTER);
      if (typeof layer.minzoom === 'number') other.minzoom = Math.max(layer.minzoom, POI_MINZOOM);
      if (layer.id !== 'poi_r1' || hasDriverLayer) return [other];
      // The copy drops the first zoom and replaces the filter instead of narrowing it, so neither
      // limit of `poi_r1` holds back the driver's places.
      const { minzoom: _, ...look } = layer;
      return [other, { ...look, id: DRIVER_POI_LAYER, filter: DRIVER_POI_FILTER }];
    }),
  };
}

export function withStreetPick(style: MapStyle): MapStyle {
  const source = style.layers.find(layer => layer['source-layer'] === 'transportation_name')?.source;
  if (typeof source !== 'string' || style.layers.some(layer => layer.id === STREET_PICK_LAYER)) return style;
  // Unnamed streets are filtered out, so whatever is found in this layer has a name to show.
  const pick: StyleLayer = {
    id: STREET_PICK_LAYER,
    type: 'line',
    source,
    'source-layer': 'transportation_name',
    minzoom: 12,
    filter: ['has', 'name'],
    // Fully transparent layers are left out of feature queries.
    paint: { 'line-opacity': 0.01, 'line-width': 1 },
  };
  return { ...style, layers: [...style.layers, pick] };
}

/** Keeps street names readable on a tilted map. */
export function withUprightLineNames(style: MapStyle): MapStyle {
  // Text along a line lies flat on the map by default and gets squashed when the map tilts;
  // `viewport` makes it face the screen. Only a plain `line` placement is matched, not an
  // expression.
  return withLayers(style, layer =>
    layer.type === 'symbol' && layer.layout?.['symbol-placement'] === 'line' && layer.layout['text-field']
      ? { ...layer, layout: { ...layer.layout, 'text-pitch-alignment': 'viewport' } }
      : layer,
  );
}

export function withBlackLabels(style: MapStyle): MapStyle {
  return withLayers(style, layer => {
    if (!turnsBlack(layer)) return layer;
    const halo = layer.paint?.['text-halo-width'];
    // The order of the spread decides: a halo colour of the layer's own wins over the default
    // before it, while the text colour after it replaces the layer's. A numeric halo width is
    // raised to at least 1, an expression is kept.
    return {
      ...layer,
      paint: {
        'text-halo-color': LIGHT_HALO_COLOR,
        ...layer.paint,
        'text-color': LIGHT_LABEL_COLOR,
        'text-halo-width': typeof halo === 'number' ? Math.max(halo, 1) : (halo ?? 1),
      },
    };
  });
}

/**
 * Shields read the same source layer as street names, so only their id tells them apart.
 */
function turnsBlack({ id, type, layout, 'source-layer': data }: StyleLayer): boolean {
  if (type !== 'symbol' || !layout?.['text-field']) return false;
  return (
    (data === 'transportation_name' && !/shield/i.test(id)) ||
    (data === 'poi' && id !== 'poi_transit') ||
    data === 'place' ||
    /airport|aerodrome/i.test(id)
  );
}

export function withLabelLanguage(style: MapStyle, language: Language): MapStyle {
  return withLayers(style, layer => {
    const text = layer.layout?.['text-field'];
    if (layer.type !== 'symbol' || !text) return layer;
    // World layers come first because their data has other property names than the pack's tiles.
    if (layer.id.startsWith('world_') && mentions(text, 'name')) {
      const name = firstOf(LANGUAGES[language].outlineNames);
      return { ...layer, layout: { ...layer.layout, 'text-field': name } };
    }
    // This property marks the pack's name labels; other texts, such as a road's `ref`, stay as
    // they are.
    if (!mentions(text, 'name:nonlatin')) return layer;
    return { ...layer, layout: { ...layer.layout, 'text-field': labelName(language) } };
  });
}

export function labelName(language: Language): unknown[] {
  return firstOf(LANGUAGES[language].tileNames);
}

/**
 * The order is the preference: `coalesce` takes the first property that a feature has.
 */
function firstOf(properties: readonly string[]): unknown[] {
  return ['coalesce', ...properties.map(name => ['get', name])];
}

/**
 * Without `literal` the map would read the list itself as an expression.
 */
export function isOneOf(property: string, values: string[]): unknown[] {
  return ['in', ['get', property], ['literal', values]];
}
