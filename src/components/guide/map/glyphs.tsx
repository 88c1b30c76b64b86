/*
 * Draws the symbols of a lesson's map as pieces of SVG: the position dot with its cone, pins, the
 * route's line and the car. Sizes come from the glyph configuration and colours from the palette,
 * while the light or dark scheme also picks the halo, the outline widths and the car's picture.
 * Two private shapes, a wedge and a ringed dot, are shared by the larger symbols. SVG paints in
 * the order of the elements, so a piece that comes later covers those before it.
 */
import { Circle, G, Image, Path } from 'react-native-svg';
import carDark from '../../../../assets/map/map-car-dark.png';
import carLight from '../../../../assets/map/map-car-light.png';
import {
  CAR_GLYPH,
  CONE,
  CONE_FILL_OPACITY,
  CONE_OUTLINE,
  DESTINATION_DOT,
  MAP_CAR,
  PIN_DOT,
  PLACED_ARROW,
  PUCK,
  PUCK_HALO,
  PUCK_OUTER,
  ROUTE_LINE,
} from '../../../config/mapGlyphs';
import { rad } from '../../../nav/geo/angle';
import { usePalette } from '../../../theme/palette';
import type { Point } from './drawing';
import { useScheme } from './useMapColors';

/** What the real map draws, for drawings in which a unit is about a point. */

const SMALLEST_CIRCLE = 4;

export interface PuckProps extends Point {
  /** Radius of the circle in which the car is. */
  r: number;
  /**
   * When false, the doubt colour takes over, the circle is dashed and the halo is left out.
   */
  trusted?: boolean;
  /**
   * Left undefined there is no cone; 0 is a real heading and draws one that points up.
   */
  headingDeg?: number;
}

/** The position dot. */
export function Puck({ x, y, r, trusted = true, headingDeg }: PuckProps) {
  const scheme = useScheme();
  const { bg, puck, puckDoubt, puckRing, puckEdge } = usePalette();
  const at = { cx: x, cy: y };
  const halo = PUCK_HALO[scheme];
  const fill = trusted ? puck : puckDoubt;
  const ring = trusted ? puckRing : puckDoubt;
  const circle = trusted
    ? { fillOpacity: 0.16, strokeWidth: 1 }
    : { fillOpacity: 0.18, strokeWidth: 1.5, strokeDasharray: '3 2' };
  // The cone starts in the dot's middle, so it has to come before the dot, which then hides its
  // tip.
  return (
    <>
      <Circle {...at} {...circle} r={Math.max(r, SMALLEST_CIRCLE)} fill={fill} stroke={fill} />
      {headingDeg === undefined ? null : (
        <Wedge
          x={x}
          y={y}
          headingDeg={headingDeg}
          fill={fill}
          ring={ring}
          shape={CONE}
          fillOpacity={CONE_FILL_OPACITY}
        />
      )}
      <Circle cx={x} cy={y + 2} r={PUCK_OUTER} fill="#000000" fillOpacity={0.12} />
      {trusted && halo.opacity > 0 ? (
        <Circle {...at} r={halo.r} fill={puck} fillOpacity={halo.opacity} />
      ) : null}
      <Circle {...at} r={PUCK_OUTER} fill={puckEdge} />
      <RingedDot {...at} {...PUCK} fill={trusted ? puck : bg} color={ring} />
    </>
  );
}

/** The way that a car placed by hand faces. */
export function PlacedArrow(props: Point & { headingDeg: number }) {
  const { mapPin, puckRing } = usePalette();
  // The configuration calls the arrow's radius `points`, but the wedge reads it as `r`.
  return (
    <Wedge
      {...props}
      shape={{ ...PLACED_ARROW, r: PLACED_ARROW.points }}
      fill={mapPin}
      fillOpacity={PLACED_ARROW.fillOpacity}
      ring={puckRing}
    />
  );
}

interface WedgeProps extends Point {
  headingDeg: number;
  /**
   * The angle is measured from the heading to either side, so the wedge opens twice as wide.
   */
  shape: { r: number; halfAngleRad: number };
  fill: string;
  fillOpacity: number;
  /**
   * Colour of a second outline, drawn only where the scheme gives it a width above zero.
   */
  ring: string;
}

function Wedge({ x, y, headingDeg, shape, fill, fillOpacity, ring }: WedgeProps) {
  const { puckEdge } = usePalette();
  const outline = CONE_OUTLINE[useScheme()];
  const headingRad = rad(headingDeg);
  // Angles run clockwise from up while y grows downwards, hence sine for x and minus cosine for y:
  // 0 ends at y - r, a quarter turn at x + r. In here `rad` is the angle and hides the imported
  // function.
  const end = (rad: number) => `${x + shape.r * Math.sin(rad)} ${y - shape.r * Math.cos(rad)}`;
  const [left, right] = [headingRad - shape.halfAngleRad, headingRad + shape.halfAngleRad].map(end);
  // From the tip to the left end, along the arc and back. The arc flags 0 and 1 take the short way
  // round, clockwise, which fits as long as the half angle stays below a quarter turn.
  const d = `M${x} ${y}L${left}A${shape.r} ${shape.r} 0 0 1 ${right}Z`;
  return (
    <G strokeLinejoin="round">
      <Path d={d} fill={fill} fillOpacity={fillOpacity} stroke={puckEdge} strokeWidth={outline.edge} />
      {outline.ring > 0 ? <Path d={d} fill="none" stroke={ring} strokeWidth={outline.ring} /> : null}
    </G>
  );
}

export interface PinDotProps extends Point {
  destination?: boolean;
  /**
   * Has no effect on a destination, which returns before the halo is drawn.
   */
  halo?: boolean;
}

/** A point that the driver picked, or where a route ends. */
export function PinDot({ x, y, destination = false, halo = true }: PinDotProps) {
  const { mapPin, puckEdge, puckRing, route, routeCasing } = usePalette();
  const at = { cx: x, cy: y };
  if (destination) return <RingedDot {...at} {...DESTINATION_DOT} fill={route} color={routeCasing} />;
  return (
    <>
      {halo ? <Circle {...at} r={PIN_DOT.halo} fill={mapPin} fillOpacity={0.18} /> : null}
      <Circle {...at} r={PIN_DOT.r + PIN_DOT.ring + PUCK.edge} fill={puckEdge} />
      <RingedDot {...at} {...PIN_DOT} fill={mapPin} color={puckRing} />
    </>
  );
}

interface RingedDotProps {
  cx: number;
  cy: number;
  r: number;
  ring: number;
  fill: string;
  /** Colour of the ring. */
  color: string;
}

function RingedDot({ cx, cy, r, ring, fill, color }: RingedDotProps) {
  // A stroke lies half inside and half outside its circle. With r 6 and ring 2 the circle gets
  // radius 7 and the ring covers 6 to 8, so the fill keeps its full radius r.
  return <Circle cx={cx} cy={cy} r={r + ring / 2} fill={fill} stroke={color} strokeWidth={ring} />;
}

export function RouteLine({ d }: { d: string }) {
  const { route, routeCasing } = usePalette();
  // Both strokes follow the same path; the casing comes first, so that only its edges show beside
  // the line.
  return (
    <G fill="none" strokeLinecap="round" strokeLinejoin="round">
      <Path d={d} stroke={routeCasing} strokeOpacity={0.9} strokeWidth={ROUTE_LINE.casing} />
      <Path d={d} stroke={route} strokeWidth={ROUTE_LINE.line} />
    </G>
  );
}

const CAR_PICTURE = { light: carLight, dark: carDark } as Record<'light' | 'dark', string>;
/**
 * Makes the car's footprint, not the whole canvas, as long as `CAR_GLYPH.length`. One factor for
 * both sides keeps the proportions.
 */
const CAR_SCALE = CAR_GLYPH.length / (MAP_CAR.footprint.h * MAP_CAR.size);
const CAR_SIZE = { width: MAP_CAR.canvas.w * CAR_SCALE, height: MAP_CAR.canvas.h * CAR_SCALE };

export interface CarGlyphProps extends Point {
  /** Degrees clockwise. */
  rotate?: number;
  opacity?: number;
}

/** The car itself. */
export function CarGlyph({ x, y, rotate = 0, opacity = 1 }: CarGlyphProps) {
  const { width, height } = CAR_SIZE;
  // The rightmost transform applies first: the picture, centred on the origin, turns in place and
  // then moves to its point.
  return (
    <G transform={`translate(${x} ${y}) rotate(${rotate})`} opacity={opacity}>
      <Image {...CAR_SIZE} x={-width / 2} y={-height / 2} href={CAR_PICTURE[useScheme()]} />
    </G>
  );
}
