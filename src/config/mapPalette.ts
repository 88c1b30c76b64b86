import { DARK_PALETTE } from './mapDark';
import type { ColorScheme, MapStyle } from './mapStyle';

/** The key colours of a finished style, for drawings that should look like the map. "#" and six digits each. */
export interface MapPalette {
  land: string;
  building: string;
  park: string;
  water: string;
  minor: string;
  minorCasing: string;
  major: string;
  majorCasing: string;
}

const PALETTE_ZOOM = 16;

const PLACES: [key: keyof MapPalette, layer: string, property: string][] = [
  ['land', 'background', 'background-color'],
  ['building', 'building', 'fill-color'],
  ['park', 'park', 'fill-color'],
  ['water', 'water', 'fill-color'],
  ['minor', 'road_minor', 'line-color'],
  ['minorCasing', 'road_minor_casing', 'line-color'],
  ['major', 'road_trunk_primary', 'line-color'],
  ['majorCasing', 'road_trunk_primary_casing', 'line-color'],
];

/** For as long as no map is installed. */
export const FALLBACK_PALETTE: Record<ColorScheme, MapPalette> = {
  light: {
    land: '#F8F4F0',
    building: '#DCD9D6',
    park: blend('#F8F4F0', '#D8E8C8', 0.7),
    water: '#9EBDFF',
    minor: '#FFFFFF',
    minorCasing: '#CFCDCA',
    major: '#FFEEAA',
    majorCasing: '#E9AC77',
  },
  dark: {
    land: DARK_PALETTE.ground,
    building: DARK_PALETTE.building,
    park: blend(DARK_PALETTE.ground, DARK_PALETTE.park, 0.7),
    water: DARK_PALETTE.water,
    minor: DARK_PALETTE.minor,
    minorCasing: DARK_PALETTE.casing,
    major: DARK_PALETTE.primary,
    majorCasing: DARK_PALETTE.casing,
  },
};

/** All eight colours or, when one can't be read, none. */
export function stylePalette(style: MapStyle): MapPalette | null {
  const palette: Partial<MapPalette> = {};
  for (const [key, id, property] of PLACES) {
    const paint = style.layers.find(layer => layer.id === id)?.paint;
    const value = valueAt(paint?.[property], PALETTE_ZOOM);
    const color = typeof value === 'string' ? cssToHex(value) : null;
    if (!color) return null;
    const opacity = valueAt(paint?.['fill-opacity'], PALETTE_ZOOM);
    // Land comes first, so what lies on it can be shown as it looks there.
    palette[key] = typeof opacity === 'number' && opacity < 1 ? blend(palette.land!, color, opacity) : color;
  }
  return palette as MapPalette;
}

/** The value of a style property at a zoom: that of the last stop reached, without interpolation. */
export function valueAt(value: unknown, zoom: number): unknown {
  if (!Array.isArray(value)) return value ?? null;
  switch (value[0]) {
    case 'match':
      return valueAt(value.at(-1), zoom);
    case 'interpolate':
      return valueAt(lastStop(value[4], value.slice(3), zoom), zoom);
    case 'step':
      return valueAt(lastStop(value[2], value.slice(3), zoom), zoom);
    default:
      return null;
  }
}

function lastStop(base: unknown, stops: unknown[], zoom: number): unknown {
  let found = base;
  for (let i = 0; i + 1 < stops.length; i += 2) {
    const stop = stops[i];
    if (typeof stop === 'number' && stop <= zoom) found = stops[i + 1];
  }
  return found;
}

export function cssToHex(text: string): string | null {
  const trimmed = text.trim().toLowerCase();
  const hex = /^#([0-9a-f]{3,8})$/.exec(trimmed)?.[1];
  if (hex) {
    const digits = hex.length <= 4 ? hex.replace(/./g, '$&$&') : hex;
    return hexText([0, 2, 4].map(at => Number.parseInt(digits.slice(at, at + 2), 16)));
  }
  const [, model, list] = /^(rgb|hsl)a?\((.*)\)$/.exec(trimmed) ?? [];
  if (!model) return null;
  const parts = list.split(',').slice(0, 3).map(Number.parseFloat);
  return hexText(model === 'rgb' ? parts : hslToRgb(parts));
}

function hslToRgb([h, s, l]: number[]): number[] {
  const c = (1 - Math.abs((2 * l) / 100 - 1)) * (s / 100);
  const turn = ((h % 360) + 360) % 360;
  const x = c * (1 - Math.abs(((turn / 60) % 2) - 1));
  const m = l / 100 - c / 2;
  const sectors = [
    [c, x, 0],
    [x, c, 0],
    [0, c, x],
    [0, x, c],
    [x, 0, c],
    [c, 0, x],
  ];
  return (sectors[Math.floor(turn / 60)] ?? [Number.NaN]).map(value => (value + m) * 255);
}

/** The colour t of the way from one six-digit colour to another. */
export function blend(from: string, to: string, t: number): string {
  const channels = [1, 3, 5].map(at => {
    const a = Number.parseInt(from.slice(at, at + 2), 16);
    const b = Number.parseInt(to.slice(at, at + 2), 16);
    return a + (b - a) * t;
  });
  return hexText(channels)!;
}

function hexText(channels: number[]): string | null {
  if (channels.length < 3 || !channels.every(Number.isFinite)) return null;
  const digits = channels.map(channel =>
    Math.round(Math.min(255, Math.max(0, channel)))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('').toUpperCase()}`;
}
