import { radians } from '../degrees';

/** How the puck looks: colours are ARGB integers, lengths points. */
export interface PuckStyle {
  dot: number;
  /** The colour of cone and rings while the position is in doubt. */
  doubt: number;
  /** The dot's filling while the position is in doubt. */
  bg: number;
  ring: number;
  edge: number;
  halo: number;
  haloOpacity: number;
  r: number;
  ringWidth: number;
  edgeWidth: number;
  /** 0: no halo. */
  haloR: number;
  coneR: number;
  coneHalfDeg: number;
  coneOpacity: number;
  coneEdge: number;
  coneRing: number;
}

/** Shadow and halo, below everything else. As SVG around the point 0, 0; the id keeps two pucks' colours apart. */
export function glowShape(style: PuckStyle, doubt: boolean, id: string): string {
  const shadowR = outerR(style) + 3;
  const halo =
    style.haloR > 0 && !doubt
      ? `<radialGradient id="${id}-halo">
           <stop offset="0.5" ${stop(style.halo, style.haloOpacity)}/><stop offset="1" ${stop(style.halo, 0)}/>
         </radialGradient>
         <circle r="${style.haloR}" fill="url(#${id}-halo)"/>`
      : '';
  return `
    <radialGradient id="${id}-shadow">
      <stop offset="0.7" stop-color="#000" stop-opacity="0.35"/><stop offset="1" stop-color="#000" stop-opacity="0"/>
    </radialGradient>
    <circle cy="2" r="${shadowR}" fill="url(#${id}-shadow)"/>${halo}`;
}

/** The circle around 0, 0 in which the car is. */
export function circleShape(style: PuckStyle, doubt: boolean, r: number): string {
  const color = doubt ? style.doubt : style.dot;
  const line = `${paint('stroke', color)} ${doubt ? 'stroke-width="1.5" stroke-dasharray="3 2"' : 'stroke-width="1"'}`;
  // The edge of a larger one lies far outside the view, and its dashes would cost more than the map.
  const edge = r > LARGEST_EDGE_R ? '' : line;
  return `<circle r="${r}" ${paint('fill', color, doubt ? 0.18 : 0.16)} ${edge}/>`;
}

const LARGEST_EDGE_R = 2000;

/** The dot in its ring and edge. */
export function dotShape(style: PuckStyle, doubt: boolean): string {
  return `
    <circle r="${outerR(style)}" ${paint('fill', style.edge)}/>
    <circle r="${style.r + style.ringWidth / 2}" ${paint('fill', doubt ? style.bg : style.dot)}
      ${paint('stroke', doubt ? style.doubt : style.ring)} stroke-width="${style.ringWidth}"/>`;
}

export const outerR = (style: PuckStyle) => style.r + style.ringWidth + style.edgeWidth;

/** The cone, pointing up from 0, 0. */
export function coneShape(style: PuckStyle, doubt: boolean, halfDeg: number | null): string {
  const half = radians(Math.min(Math.max(halfDeg ?? style.coneHalfDeg, 1), 179));
  const x = (style.coneR * Math.sin(half)).toFixed(2);
  const y = (-style.coneR * Math.cos(half)).toFixed(2);
  const outline = `M0 0L-${x} ${y}A${style.coneR} ${style.coneR} 0 ${half > Math.PI / 2 ? 1 : 0} 1 ${x} ${y}Z`;
  const line = (color: number, width: number) =>
    width > 0
      ? `<path d="${outline}" fill="none" stroke-linejoin="round" ${paint('stroke', color)} stroke-width="${width}"/>`
      : '';
  return `
    <path d="${outline}" ${paint('fill', doubt ? style.doubt : style.dot, style.coneOpacity)}/>
    ${line(style.edge, style.coneEdge)}${line(doubt ? style.doubt : style.ring, style.coneRing)}`;
}

function paint(kind: 'fill' | 'stroke', argb: number, opacity = 1): string {
  return `${kind}="${rgb(argb)}" ${kind}-opacity="${alpha(argb) * opacity}"`;
}

function stop(argb: number, opacity: number): string {
  return `stop-color="${rgb(argb)}" stop-opacity="${alpha(argb) * opacity}"`;
}

const rgb = (argb: number) => `#${(argb & 0xffffff).toString(16).padStart(6, '0')}`;
const alpha = (argb: number) => (argb >>> 24) / 255;
