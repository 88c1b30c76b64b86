import { useMemo } from 'react';
import { collect, NOTHING, pointFeatures, sectorFeature } from '../../../config/mapFeatures';
import { CONE_OUTLINE, PIN_DOT, PLACED_ARROW } from '../../../config/mapGlyphs';
import type { LatLon } from '../../../nav/geo/frame';
import type { Palette, Scheme } from '../../../theme/palette';
import { halo, ringedDot } from './dots';
import { type Look, MapShapes } from './MapShapes';

export interface MarkLayersProps {
  /** Where the driver's finger rested on the map. */
  pin: LatLon | null;
  /** The car while the driver is placing it; without a heading until it was turned. */
  placedMark: { at: LatLon; headingRad: number | null } | null;
  palette: Palette;
  scheme: Scheme;
}

/** What the driver marks on the map. */
export function MarkLayers({ pin, placedMark, palette, scheme }: MarkLayersProps) {
  const pinned = useMemo(() => (pin ? pointFeatures([pin]) : NOTHING), [pin]);
  const placed = useMemo(() => (placedMark ? pointFeatures([placedMark.at]) : NOTHING), [placedMark]);
  const arrow = useMemo(() => {
    if (!placedMark || placedMark.headingRad === null) return NOTHING;
    const { halfAngleRad, m: radiusM } = PLACED_ARROW;
    const sector = { bearingRad: placedMark.headingRad, halfAngleRad, radiusM };
    return collect([sectorFeature(placedMark.at, sector)]);
  }, [placedMark]);
  const looks = useMemo(() => markLooks(palette, scheme), [palette, scheme]);
  return (
    <>
      <MapShapes id="dropped-pin" data={pinned} looks={looks.pin} />
      <MapShapes id="placed-arrow" data={arrow} looks={looks.arrow} />
      <MapShapes id="placed-point" data={placed} looks={looks.placed} />
    </>
  );
}

function markLooks(palette: Palette, scheme: Scheme): Record<'pin' | 'arrow' | 'placed', Look[]> {
  const { mapPin, puckEdge, puckRing } = palette;
  const outline = (name: string, color: string, width: number): Look => ({
    id: `placed-arrow-${name}`,
    type: 'line',
    layout: { 'line-join': 'round' },
    paint: { 'line-color': color, 'line-width': width },
  });
  return {
    pin: [halo('dropped-pin', PIN_DOT.halo, mapPin), ...ringedDot('dropped-pin', PIN_DOT.r, mapPin, palette)],
    arrow: [
      {
        id: 'placed-arrow-fill',
        type: 'fill',
        paint: { 'fill-color': mapPin, 'fill-opacity': PLACED_ARROW.fillOpacity },
      },
      outline('edge', puckEdge, CONE_OUTLINE[scheme].edge),
      outline('ring', puckRing, CONE_OUTLINE[scheme].ring),
    ],
    placed: ringedDot('placed-point', PIN_DOT.r, mapPin, palette),
  };
}
