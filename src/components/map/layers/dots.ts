import { PUCK } from '../../../config/mapGlyphs';
import type { Palette } from '../../../theme/palette';
import type { Look } from './MapShapes';

const RING = 3;

/** A dot in a ring with a dark edge, like the position's own. */
export function ringedDot(name: string, r: number, color: string, { puckEdge, puckRing }: Palette): Look[] {
  return [
    {
      id: `${name}-edge`,
      type: 'circle',
      paint: { 'circle-radius': r + RING + PUCK.edge, 'circle-color': puckEdge },
    },
    {
      id: `${name}-dot`,
      type: 'circle',
      paint: {
        'circle-radius': r,
        'circle-color': color,
        'circle-stroke-color': puckRing,
        'circle-stroke-width': RING,
      },
    },
  ];
}

/** The glow that tells a place in question from a plain dot. */
export function halo(name: string, radius: number, color: string): Look {
  return {
    id: `${name}-halo`,
    type: 'circle',
    paint: { 'circle-radius': radius, 'circle-color': color, 'circle-opacity': 0.18 },
  };
}
