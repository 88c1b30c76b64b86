import { deg } from '../nav/geo/angle';
import type { Insets } from '../platform/display';
import type { PuckStyle } from '../platform/map';
import { Colors, type Scheme } from '../theme/palette';
import { CONE, CONE_FILL_OPACITY, CONE_OUTLINE, PUCK, PUCK_HALO } from './mapGlyphs';

/** The position's dot in the colours of a scheme, as the map view takes it. */
export function nativePuckStyle(scheme: Scheme): string {
  const { puck, puckDoubt, bg, puckRing, puckEdge } = Colors[scheme];
  const halo = PUCK_HALO[scheme];
  const outline = CONE_OUTLINE[scheme];
  const style: PuckStyle = {
    dot: argb(puck),
    doubt: argb(puckDoubt),
    bg: argb(bg),
    ring: argb(puckRing),
    edge: argb(puckEdge),
    halo: argb(puck),
    haloOpacity: halo.opacity,
    r: PUCK.r,
    ringWidth: PUCK.ring,
    edgeWidth: PUCK.edge,
    haloR: halo.opacity > 0 ? halo.r : 0,
    coneR: CONE.r,
    coneHalfDeg: deg(CONE.halfAngleRad),
    coneOpacity: CONE_FILL_OPACITY,
    coneEdge: outline.edge,
    coneRing: outline.ring,
  };
  return JSON.stringify(style);
}

const HEX = /^#([0-9a-f]{6})([0-9a-f]{2})?$/i;
const RGB = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*(?:,\s*([\d.]+)\s*)?\)$/i;

/** A palette's colour as an unsigned integer with alpha in its top byte; opaque black for anything else. */
export function argb(color: string): number {
  const hex = HEX.exec(color);
  if (hex) return pack(Number.parseInt(hex[2] ?? 'ff', 16), Number.parseInt(hex[1], 16));
  const [, r, g, b, a = '1'] = RGB.exec(color) ?? ['', 0, 0, 0];
  return pack(Math.round(Number(a) * 255), (Number(r) << 16) | (Number(g) << 8) | Number(b));
}

const pack = (alpha: number, rgb: number) => ((alpha << 24) | rgb) >>> 0;

/**
 * The dot's place in the view while the camera follows, as fractions of its width and height: in the middle of what
 * the insets leave free, and `height` of the way down it.
 */
export function dotAnchor(
  view: { width: number; height: number },
  insets: Insets,
  height: number,
): { x: number; y: number } {
  if (!(view.width > 0 && view.height > 0)) return { x: 0.5, y: 0.5 };
  const place = (size: number, before: number, after: number, share: number) =>
    Math.min(1, Math.max(0, (before + share * Math.max(0, size - before - after)) / size));
  return {
    x: place(view.width, insets.left, insets.right, 0.5),
    y: place(view.height, insets.top, insets.bottom, height),
  };
}
