import type { GeoJSONSource, LayerSpecification, Map as MapLibreMap, StyleSpecification } from 'maplibre-gl';
import type { Unsubscribe } from '../emitter';
import { type DeclaredLayer, geoJsonSource, type Layer, plainGround, stackLayers, wholeStyle } from './stack';
import type { FeatureCollection } from './types';

/** Keeps what components declare on the map, through every change of its style. */
export interface Overlays {
  setStyle(style: StyleSpecification): void;
  /** The element marks the layer's place among the others: declaration order is the page's order. */
  declareLayer(place: Element, layer: DeclaredLayer): Unsubscribe;
  declareSource(id: string, data: FeatureCollection): void;
  removeSource(id: string): void;
  /** Without graphics the map forgets its style; when they are back it gets everything anew. */
  setGraphics(there: boolean): void;
}

/**
 * The next frame of the screen. On the road the route's line begins anew with each position, and the frame in which the app
 * draws that one, or a new route, has enough to do.
 */
const NEXT_FRAME_MS = 20;

export function createOverlays(
  map: MapLibreMap,
  style: StyleSpecification,
  onStyleLoaded: () => void,
): Overlays {
  const sources = new Map<string, FeatureCollection>();
  const layers = new Map<Element, DeclaredLayer>();
  /** What the map holds now; null while it reads a style. */
  let drawn: { sources: Map<string, FeatureCollection>; layers: Layer[] } | null = null;
  let planned: ReturnType<typeof setTimeout> | undefined;
  let isStacked = true;
  let reading = 0;
  let hasGraphics = true;

  const isEmpty = (source: string | undefined) =>
    source !== undefined && sources.get(source)?.features.length === 0;
  const stack = () => stackLayers(style.layers, inPageOrder(layers), isEmpty);

  function applyStyle(): void {
    if (!hasGraphics) return;
    const next = { sources: new Map(sources), layers: stack() };
    const whole = wholeStyle(style, next.sources, next.layers);
    const turn = ++reading;
    if (drawn) bringSprites(map, style);
    map.setStyle(whole, { diff: drawn !== null });
    drawn = null;
    const loaded = () => {
      if (turn !== reading) return;
      drawn = next;
      update();
      onStyleLoaded();
    };
    // A style that differs little is in place at once; one without a description is still being read.
    if (map.getStyle()) loaded();
    else map.once('style.load', loaded);
  }

  /** After any change but one of shapes, which on the road is by far the most frequent. */
  function restack(): void {
    isStacked = false;
    plan();
  }

  /** Components declare one by one; the map takes them together. */
  function plan(): void {
    planned ??= setTimeout(update, NEXT_FRAME_MS);
  }

  function update(): void {
    clearTimeout(planned);
    planned = undefined;
    if (!drawn || !map.getContainer().isConnected) return;
    const { layers } = drawn;
    const next = isStacked ? layers : stack();
    isStacked = true;
    if (next !== layers) removeLayers(map, layers, next);
    updateSources(map, drawn.sources, sources);
    if (next !== layers) placeLayers(map, layers, next);
    map.getContainer().style.backgroundColor = plainGround(next) ?? '';
    drawn = { sources: new Map(sources), layers: next };
  }

  // What comes with the map declares itself first: added to a style later, each layer has the whole of it checked.
  queueMicrotask(() => {
    if (reading === 0 && map.getContainer().isConnected) applyStyle();
  });

  return {
    setStyle(next) {
      if (next === style) return;
      style = next;
      applyStyle();
    },
    declareLayer(place, layer) {
      layers.set(place, layer);
      restack();
      return () => {
        if (layers.get(place) !== layer) return;
        layers.delete(place);
        restack();
      };
    },
    declareSource(id, data) {
      const wasEmpty = isEmpty(id);
      sources.set(id, data);
      if (isEmpty(id) === wasEmpty) plan();
      else restack();
    },
    removeSource(id) {
      sources.delete(id);
      plan();
    },
    setGraphics(there) {
      hasGraphics = there;
      drawn = null;
      reading++;
      applyStyle();
    },
  };
}

/** What stands first in the page lies lowest. */
export function inPageOrder(layers: ReadonlyMap<Element, DeclaredLayer>): DeclaredLayer[] {
  return [...layers]
    .sort(([a], [b]) => (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1))
    .map(([, layer]) => layer);
}

/**
 * Images come and go sprite by sprite. Given the whole list anew, MapLibre takes all of them for changed ones, and then
 * sends each to the graphics again for every tile in every frame.
 */
function bringSprites(map: MapLibreMap, { sprite = [] }: StyleSpecification): void {
  const next = typeof sprite === 'string' ? [{ id: 'default', url: sprite }] : sprite;
  const isIn = (list: typeof next, { id, url }: (typeof next)[number]) =>
    list.some(other => other.id === id && other.url === url);
  const held = [...map.getSprite()];
  for (const one of held) if (!isIn(next, one)) map.removeSprite(one.id);
  for (const one of next) if (!isIn(held, one)) map.addSprite(one.id, one.url, UNCHECKED);
}

function removeLayers(map: MapLibreMap, drawn: Layer[], next: Layer[]): void {
  const stays = new Set(next.map(({ id }) => id));
  for (const { id } of drawn) if (!stays.has(id)) map.removeLayer(id);
}

function updateSources(
  map: MapLibreMap,
  drawn: ReadonlyMap<string, FeatureCollection>,
  next: ReadonlyMap<string, FeatureCollection>,
): void {
  for (const id of drawn.keys()) if (!next.has(id)) map.removeSource(id);
  for (const [id, data] of next) {
    if (!drawn.has(id)) map.addSource(id, geoJsonSource(data));
    else if (drawn.get(id) !== data) changeData(map.getSource<GeoJSONSource>(id)!, drawn.get(id)!, data);
  }
}

/** Where every shape has an id, the map reads only those tiles anew in which one has changed. */
function changeData(source: GeoJSONSource, before: FeatureCollection, after: FeatureCollection): void {
  // An empty list tells nothing of the shapes before it, which the map may still hold.
  if (!haveIds(before) || !haveIds(after)) {
    source.setData(after);
    return;
  }
  const known = new Map(before.features.map(feature => [feature.id, feature]));
  const next = new Set(after.features.map(({ id }) => id));
  source.updateData({
    remove: [...known.keys()].filter(id => !next.has(id)) as (string | number)[],
    add: after.features.filter(feature => known.get(feature.id) !== feature),
  });
}

const haveIds = ({ features }: FeatureCollection) =>
  features.length > 0 && features.every(({ id }) => id !== undefined);

/** From the top down, so that each layer finds the one above it in place. */
function placeLayers(map: MapLibreMap, drawn: Layer[], next: Layer[]): void {
  const known = new Map(drawn.map(layer => [layer.id, layer]));
  const stays = new Set(next.map(({ id }) => id));
  const waiting = drawn.map(({ id }) => id).filter(id => stays.has(id));
  let above: string | undefined;
  for (const layer of next.toReversed()) {
    const before = known.get(layer.id);
    if (!before) {
      map.addLayer(layer as LayerSpecification, above);
    } else {
      if (waiting.at(-1) === layer.id) waiting.pop();
      else {
        waiting.splice(waiting.indexOf(layer.id), 1);
        map.moveLayer(layer.id, above);
      }
      if (before !== layer) changeLayer(map, before, layer);
    }
    above = layer.id;
  }
}

/** Each check of a single value writes out the whole style, which a moving map would show as a jerk. */
const UNCHECKED = { validate: __DEV__ };

function changeLayer(map: MapLibreMap, from: Layer, to: Layer): void {
  const { id } = to;
  for (const [name, value] of changes(from.layout, to.layout))
    map.setLayoutProperty(id, name, value, UNCHECKED);
  for (const [name, value] of changes(from.paint, to.paint)) map.setPaintProperty(id, name, value, UNCHECKED);
  const [filterBefore, filter] = [from, to].map(layer => ('filter' in layer ? layer.filter : undefined));
  if (!same(filterBefore, filter)) map.setFilter(id, filter, UNCHECKED);
  if (from.minzoom !== to.minzoom || from.maxzoom !== to.maxzoom)
    map.setLayerZoomRange(id, to.minzoom ?? 0, to.maxzoom ?? 24);
}

/** What is new or different, and undefined for what is gone. */
function changes(from: object = {}, to: object = {}): [string, unknown][] {
  const before = from as Record<string, unknown>;
  const after = to as Record<string, unknown>;
  return Object.keys({ ...before, ...after })
    .filter(name => !same(before[name], after[name]))
    .map(name => [name, after[name]]);
}

const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);
