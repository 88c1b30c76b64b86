import { useMemo } from 'react';
import { hypothesisFeatures, NOTHING, pointFeatures } from '../../../config/mapFeatures';
import type { MapMatchOverlay } from '../../../services/position/service/mapMatchOverlay';
import type { ShownPosition } from '../../../services/position/shownPosition';
import type { Palette } from '../../../theme/palette';
import { dotLabel } from './GhostLayers';
import { LABEL_FONT, type Look, MapShapes } from './MapShapes';

export interface DebugLayersProps {
  position: ShownPosition | null;
  /** Null unless a developer wants to see the map matcher at work. */
  overlay: MapMatchOverlay | null;
  palette: Palette;
}

/** What the position engine is doing, for developers. */
export function DebugLayers({ position, overlay, palette }: DebugLayersProps) {
  const outage = position?.simulatedOutage;
  // An emulated car is no satellite fix.
  const withheld = outage?.emulated === false ? outage.gnss : undefined;
  const fix = useMemo(() => (withheld ? pointFeatures([withheld]) : NOTHING), [withheld]);
  const { rings, labels, particles } = useMemo(() => (overlay ? cloudOf(overlay) : NO_CLOUD), [overlay]);
  const looks = useMemo(() => debugLooks(palette), [palette]);
  return (
    <>
      <MapShapes id="map-match-hypotheses" data={rings} looks={looks.rings} />
      <MapShapes id="map-match-particles" data={particles} looks={looks.particles} />
      <MapShapes id="map-match-hypothesis-labels" data={labels} looks={looks.labels} />
      <MapShapes id="simulated-outage-gps" data={fix} looks={looks.fix} />
    </>
  );
}

const NO_CLOUD = { rings: NOTHING, labels: NOTHING, particles: NOTHING };

function cloudOf({ particles, clusters }: MapMatchOverlay) {
  const dots = particles.map(([lat, lon, w, off]) => ({ lat, lon, w, off }));
  return { ...hypothesisFeatures(clusters), particles: pointFeatures(dots, ({ w, off }) => ({ w, off })) };
}

function debugLooks(palette: Palette): Record<'rings' | 'particles' | 'labels' | 'fix', Look[]> {
  const { text, text2, accent, bg, warn, ok } = palette;
  return {
    rings: [
      {
        id: 'map-match-hypothesis-ring',
        type: 'line',
        paint: { 'line-color': text2, 'line-width': 1.5, 'line-dasharray': [2, 2] },
      },
    ],
    particles: [
      {
        id: 'map-match-particle',
        type: 'circle',
        paint: {
          'circle-radius': ['interpolate', ['linear'], ['get', 'w'], 0, 1.5, 1, 4.5],
          'circle-color': ['case', ['==', ['get', 'off'], 1], warn.c, accent],
          'circle-opacity': 0.7,
        },
      },
    ],
    labels: [
      {
        id: 'map-match-hypothesis-label',
        type: 'symbol',
        layout: {
          'text-field': ['get', 'label'],
          'text-font': LABEL_FONT,
          'text-size': 11,
          'text-anchor': 'bottom',
          'text-allow-overlap': true,
        },
        paint: { 'text-color': text, 'text-halo-color': bg, 'text-halo-width': 2 },
      },
    ],
    fix: [
      {
        id: 'simulated-outage-gps-dot',
        type: 'circle',
        paint: {
          'circle-radius': 5,
          'circle-color': ok.c,
          'circle-stroke-color': bg,
          'circle-stroke-width': 2,
        },
      },
      dotLabel('simulated-outage-gps', { text: 'GPS', offset: 1.2, color: ok.c, behind: bg }),
    ],
  };
}
