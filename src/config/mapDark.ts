import { blend, colorText, type Hsla, paletteColor, parseColor } from './mapColors';
import { type MapStyle, type StyleLayer, withLayers } from './mapStyle';

type Recolor = (color: Hsla) => Hsla;
type Paint = Record<string, unknown>;

export const DARK_PALETTE = {
  ground: '#0b0d11',
  landuse: '#10131a',
  park: '#0c1c13',
  wood: '#0a1710',
  water: '#05264a',
  building: '#191d26',
  buildingEdge: '#242a37',
  square: '#1c212b',
  casing: '#000000',
  path: '#2f3542',
  minor: '#4c5566',
  secondary: '#8e98aa',
  primary: '#f2b43c',
  motorway: '#ff8a1f',
  rail: '#5d6677',
  boundary: '#7a6ea3',
  label: '#ffffff',
  labelHalo: '#000000',
  poiLabel: '#e8ecf2',
  houseNumber: '#9aa3b4',
  waterLabel: '#5aaeff',
  // Street names lie on light roads, so they stay dark on a light halo.
  roadLabel: { color: '#111111', halo: 'rgba(255,255,255,0.95)', haloWidth: 2 },
} as const;

const LABEL_HALO_WIDTH = 1.2;
const BLACK: Hsla = { h: 0, s: 0, l: 0, a: 1 };

const water = always(DARK_PALETTE.water);
const building = always(DARK_PALETTE.building);
const buildingEdge = always(DARK_PALETTE.buildingEdge);
const label = always(DARK_PALETTE.label);
const labelHalo = always(DARK_PALETTE.labelHalo);
const poiLabel = always(DARK_PALETTE.poiLabel);
const houseNumber = always(DARK_PALETTE.houseNumber);
const waterLabel = always(DARK_PALETTE.waterLabel);
const roadLabel = always(DARK_PALETTE.roadLabel.color);
const roadLabelHalo = always(DARK_PALETTE.roadLabel.halo);

/** Line colours by words in the layer id; the first match wins, so a motorway's casing is a casing. */
const LINES: [words: RegExp, color: Recolor][] = [
  [/boundary|admin/i, always(DARK_PALETTE.boundary)],
  [/rail|transit/i, always(DARK_PALETTE.rail)],
  [/casing/i, always(DARK_PALETTE.casing)],
  [/motorway/i, always(DARK_PALETTE.motorway)],
  [/trunk|primary/i, always(DARK_PALETTE.primary)],
  [/secondary|tertiary/i, always(DARK_PALETTE.secondary)],
  [/path|pedestrian|footway|cycleway|steps|track|service/i, always(DARK_PALETTE.path)],
  [/(?:)/, always(DARK_PALETTE.minor)],
];

/** The dark look of a light style. It goes by layer types and words in ids, so it fits any style of this kind. */
export function tintDarkStyle(style: MapStyle): MapStyle {
  return withLayers(style, layer => {
    const tint = TINTS[layer.type];
    return tint ? { ...layer, paint: tint({ ...layer.paint }, layer) } : layer;
  });
}

const TINTS: Record<string, (paint: Paint, layer: StyleLayer) => Paint> = {
  background: paint => recolored(paint, { 'background-color': land }),
  fill: tintFill,
  'fill-extrusion': paint => recolored(paint, { 'fill-extrusion-color': building }),
  line: tintLine,
  symbol: tintSymbol,
  raster: paint => ({ ...paint, 'raster-brightness-max': 0.25, 'raster-opacity': 0.4 }),
};

function tintFill(paint: Paint, { id }: StyleLayer): Paint {
  if (paint['fill-pattern'] !== undefined) {
    const { 'fill-pattern': _, ...plain } = paint;
    return { ...plain, 'fill-color': /wetland/i.test(id) ? DARK_PALETTE.park : DARK_PALETTE.square };
  }
  if (isWater(id)) return recolored(paint, { 'fill-color': water, 'fill-outline-color': water });
  if (/building/i.test(id))
    return recolored(paint, { 'fill-color': building, 'fill-outline-color': buildingEdge });
  return recolored(paint, { 'fill-color': land, 'fill-outline-color': land });
}

function tintLine(paint: Paint, { id }: StyleLayer): Paint {
  if (/trunk/i.test(id) && !/casing/i.test(id)) {
    const color = ['match', ['get', 'class'], 'trunk', DARK_PALETTE.motorway, DARK_PALETTE.primary];
    return { ...paint, 'line-color': color };
  }
  const color = isWater(id) ? water : LINES.find(([words]) => words.test(id))![1];
  return recolored(paint, { 'line-color': color });
}

function tintSymbol(paint: Paint, { id, layout }: StyleLayer): Paint {
  if (/shield/i.test(id)) return paint;
  if (/housenumber/i.test(id))
    return recolored(paint, { 'text-color': houseNumber, 'text-halo-color': building });
  const alongRoad = layout?.['symbol-placement'] === 'line' || /road|highway|transportation|street/i.test(id);
  if (alongRoad && !isWater(id)) {
    return {
      ...paint,
      'text-color': colorText(roadLabel(BLACK)),
      'text-halo-color': colorText(roadLabelHalo(BLACK)),
      'text-halo-width': DARK_PALETTE.roadLabel.haloWidth,
      'text-halo-blur': 0,
    };
  }
  const color = isWater(id) ? waterLabel : /poi|airport|aerodrome/i.test(id) ? poiLabel : label;
  return ensureHalo(recolored(paint, { 'text-color': color }), LABEL_HALO_WIDTH, labelHalo);
}

function isWater(id: string): boolean {
  // The places for drivers are no river.
  return /water|ocean|(?<!d)river|lake/i.test(id);
}

/** A label's paint with a halo at least so wide; a width that depends on the zoom stays. */
export function ensureHalo(paint: Paint, width: number, color: Recolor): Paint {
  const had = paint['text-halo-width'];
  return {
    ...paint,
    'text-halo-color':
      paint['text-halo-color'] === undefined
        ? colorText(color(BLACK))
        : recolor(paint['text-halo-color'], color),
    'text-halo-width': had === undefined ? width : typeof had === 'number' ? Math.max(had, width) : had,
  };
}

/** Land keeps its relative lightness: the darker it was, the further it moves towards the second ground. */
function land(color: Hsla): Hsla {
  const green = color.s > 0.12 && color.h >= 65 && color.h <= 170;
  const [from, to] = green
    ? [DARK_PALETTE.park, DARK_PALETTE.wood]
    : [DARK_PALETTE.ground, DARK_PALETTE.landuse];
  const t = Math.min(1, Math.max(0, green ? (0.86 - color.l) * 4 : (0.97 - color.l) * 5));
  return { ...paletteColor(blend(from, to, t)), a: color.a };
}

/** Always this colour, as transparent as the style's own one. */
function always(text: string): Recolor {
  const to = paletteColor(text);
  return from => ({ ...to, a: from.a * to.a });
}

function recolored(paint: Paint, colors: Record<string, Recolor>): Paint {
  const changed = { ...paint };
  for (const [property, color] of Object.entries(colors)) {
    if (paint[property] !== undefined) changed[property] = recolor(paint[property], color);
  }
  return changed;
}

/** Recolours a plain colour or, inside an expression, each colour where it stands. */
function recolor(value: unknown, color: Recolor): unknown {
  if (Array.isArray(value)) return value.map(part => recolor(part, color));
  const parsed = typeof value === 'string' ? parseColor(value) : null;
  return parsed ? colorText(color(parsed)) : value;
}
