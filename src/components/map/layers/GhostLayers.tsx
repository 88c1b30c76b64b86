import { useMemo } from 'react';
import { NOTHING, pointFeatures } from '../../../config/mapFeatures';
import { refusedFix } from '../../../services/position/refusedFix';
import type { ShownPosition } from '../../../services/position/shownPosition';
import type { Palette } from '../../../theme/palette';
import { halo, ringedDot } from './dots';
import { LABEL_FONT, type Look, MapShapes } from './MapShapes';

export interface GhostLayersProps {
  position: ShownPosition | null;
  palette: Palette;
}

/** Where the satellites claim the car to be while the app doesn't believe them. */
export function GhostLayers({ position, palette }: GhostLayersProps) {
  const fix = refusedFix(position);
  const data = useMemo(() => (fix ? pointFeatures([fix]) : NOTHING), [fix]);
  const looks = useMemo(() => ghostLooks(palette), [palette]);
  return <MapShapes id="gnss-ghost" data={data} looks={looks} />;
}

function ghostLooks(palette: Palette): Look[] {
  const color = palette.bad.c;
  return [
    halo('gnss-ghost', 16, color),
    ...ringedDot('gnss-ghost', 6, color, palette),
    dotLabel('gnss-ghost', { text: 'GPS?', offset: 1.9, color, behind: palette.bg }),
  ];
}

interface DotLabel {
  text: string;
  offset: number;
  color: string;
  /** The halo's colour. */
  behind: string;
}

/** Words under a dot; the offset counts in their own height. */
export function dotLabel(name: string, { text, offset, color, behind }: DotLabel): Look {
  return {
    id: `${name}-label`,
    type: 'symbol',
    layout: {
      'text-field': text,
      'text-font': LABEL_FONT,
      'text-size': 11,
      'text-offset': [0, offset],
      'text-anchor': 'top',
      'text-allow-overlap': true,
    },
    paint: { 'text-color': color, 'text-halo-color': behind, 'text-halo-width': 2 },
  };
}
