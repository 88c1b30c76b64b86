import { rad } from '../nav/geo/angle';

/**
 * Measures of what the app draws on the map, shared by the map's layers, the puck and the lessons' drawings so
 * that all of them look alike. Lengths are points and angles radians, except where the name says otherwise.
 */

/** The position dot: radius of its fill, width of the ring around it, width of the dark edge outside the ring. */
export const PUCK = { r: 8, ring: 3.5, edge: 1.5 };
export const PUCK_OUTER = PUCK.r + PUCK.ring + PUCK.edge;
/** The glow behind the dot; opacity 0 means none. */
export const PUCK_HALO = { light: { r: 13, opacity: 0 }, dark: { r: 23, opacity: 0.45 } };

/** The heading cone and its outline: a dark edge and, inside it, a light ring (0: none). */
export const CONE = { r: 34, halfAngleRad: rad(28) };
export const CONE_OUTLINE = { light: { edge: 1.5, ring: 0 }, dark: { edge: 3, ring: 1.5 } };
export const CONE_FILL_OPACITY = 0.32;

/** The wedge at a position placed by hand: its radius in metres on the map and in points in drawings. */
export const PLACED_ARROW = { m: 28, points: 74, halfAngleRad: rad(14), fillOpacity: 0.55 };

export const PIN_DOT = { r: 7, ring: 3, halo: 16 };
export const DESTINATION_DOT = { r: 8, ring: 3 };

/** The route. The piece from the car to the next point of the line is dashed, over a faint solid underlay. */
export const ROUTE_LINE = { line: 9, casing: 13, dash: 18, gap: 8, underlay: 0.35 };

/** The car in the lessons' drawings. */
export const CAR_GLYPH = { length: 52, color: { light: '#1D1C1A', dark: '#F2F0EC' } };
export const CAR_COLOR = CAR_GLYPH.color;

/** The parked or placed car on the map. Its scale counts points per unit of the glyph. */
export const MAP_CAR = {
  image: { light: 'map-car-light', dark: 'map-car-dark' },
  /** The id of its sprite: images are addressed as "car:" and their name. */
  sprite: 'car',
  body: { light: '#24272C', dark: '#F3F5F8' },
  glass: { light: '#0A84FF', dark: '#3D6BFF' },
  ring: '#FFFFFF',
  edge: { light: '#1C1F24', dark: '#000000' },
  /** The body, in glyph units. */
  footprint: { w: 13, h: 28 },
  /** The picture at icon size 1, in points. */
  canvas: { w: 40, h: 68 },
  /** Enlargements of its sharper copies. */
  near: [6, 12],
  /** Its scale is 2 at zoom 17 and grows by 2 ** 0.5 a level, but never lets the body get too small to see. */
  size: 2,
  atZoom: 17,
  growth: 0.5,
  minSize: 1,
  minLengthM: 5,
};
