import type { Scheme } from '../theme/palette';
import { blend, cssToHex } from './mapColors';
import { DARK_PALETTE } from './mapDark';
import type { MapStyle } from './mapStyle';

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

/** Colours for as long as no map is installed. */
export const FALLBACK_PALETTE: Record<Scheme, MapPalette> = {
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
