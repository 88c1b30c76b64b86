import { useCallback, useMemo, useRef } from 'react';
import {
  alternativeLines,
  collect,
  lineFeature,
  NOTHING,
  pointFeatures,
  toPosition,
} from '../../../config/mapFeatures';
import { DESTINATION_DOT, ROUTE_LINE } from '../../../config/mapGlyphs';
import { HOUSE_NUMBER_LAYER, ROAD_NUMBER_LAYER } from '../../../config/mapLabels';
import { useT } from '../../../i18n/provider';
import type { Feature, MapPress } from '../../../platform/map';
import type { RouteAlternative, RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { formatAlternativeDelta } from '../../../services/voice/maneuverTexts';
import type { Palette } from '../../../theme/palette';
import { LABEL_FONT, type Look, MapShapes } from './MapShapes';
import {
  farStart,
  keptStart,
  type LineStart,
  lineStart,
  lineToNext,
  markedManeuver,
  pressedAlternative,
  stopMarks,
} from './routeLineStart';

/** The layers in which a finger finds an alternative. */
export const ALTERNATIVE_PICK_LAYERS = [
  'alternative-route-casing',
  'alternative-route-line',
  'alternative-route-label',
];

export interface RouteLayersProps {
  route: RouteSnapshot | null;
  palette: Palette;
  /** The car's: it moves on while its route is being drawn. */
  speedMps?: number;
  /** The driver pressed the alternative at this place in the list. */
  onChoose(index: number): void;
}

const NO_ALTERNATIVES: RouteAlternative[] = [];

/** The way still to drive, the ways the driver could take instead, and what lies on the way. */
export function RouteLayers({ route, palette, speedMps, onChoose }: RouteLayersProps) {
  const { t } = useT();
  const { plan, guidance, destination, stops, passedStop, alternatives = NO_ALTERNATIVES } = route ?? {};
  const line = useMemo(() => plan?.coordinates.map(toPosition) ?? [], [plan]);
  const begins = useRef<LineStart | null>(null);
  begins.current = keptStart(begins.current, lineStart(plan?.coordinates ?? [], guidance, speedMps));
  const { at, next } = begins.current;
  const far = farStart(next);
  // Drawn towards the car, its dashes lie still on the road.
  const head = useMemo(
    () => lineData(at && line[next] ? [line[next], toPosition(at)] : []),
    [at, line, next],
  );
  const nearLine = useMemo(() => lineData(line.slice(next, far + 1)), [line, next, far]);
  const farLine = useMemo(() => lineData(line.slice(far)), [line, far]);
  const maneuvers = route?.maneuvers;
  const nextIndex = guidance?.nextIndex;
  const nextLine = useMemo(
    () => lineData(lineToNext(plan?.coordinates ?? [], maneuvers, nextIndex).map(toPosition)),
    [plan, maneuvers, nextIndex],
  );
  const maneuver = markedManeuver(route ?? {});
  const turn = useMemo(() => (maneuver ? pointFeatures([maneuver]) : NOTHING), [maneuver]);
  const end = useMemo(() => (destination ? pointFeatures([destination]) : NOTHING), [destination]);
  const marks = useMemo(
    () => pointFeatures(stopMarks({ stops, passedStop }), ({ label, kind }) => ({ label, kind })),
    [stops, passedStop],
  );
  const otherLines = useMemo(() => alternativeLines(alternatives), [alternatives]);
  const otherLabels = useMemo(() => {
    const places = alternatives.map(({ labelAt, deltaS }) => ({ ...labelAt, deltaS }));
    return pointFeatures(places, ({ deltaS }, index) => ({
      index,
      label: formatAlternativeDelta(deltaS, t),
    }));
  }, [alternatives, t]);

  const shown = useRef(route);
  shown.current = route;
  const choose = useCallback(
    (features: Feature[], press: MapPress) => {
      const index = pressedAlternative(features, press, shown.current);
      if (index === null) return false;
      onChoose(index);
      return true;
    },
    [onChoose],
  );
  const isReplanning = route?.replanning ?? false;
  const lines = useMemo(() => lineLooks(palette, isReplanning), [palette, isReplanning]);
  const dots = useMemo(() => dotLooks(palette), [palette]);
  return (
    <>
      <MapShapes
        id="alternative-routes"
        data={otherLines}
        looks={lines.alternatives}
        below={HOUSE_NUMBER_LAYER}
        onPress={choose}
      />
      <MapShapes id="active-route" data={nearLine} looks={lines.near} below={HOUSE_NUMBER_LAYER} />
      <MapShapes id="active-route-far" data={farLine} looks={lines.far} below={HOUSE_NUMBER_LAYER} />
      <MapShapes id="active-route-head" data={head} looks={lines.head} below={HOUSE_NUMBER_LAYER} />
      <MapShapes id="route-without-names" data={nextLine} looks={NO_NAMES} below={ROAD_NUMBER_LAYER} />
      <MapShapes id="route-next-maneuver" data={turn} looks={dots.maneuver} />
      <MapShapes id="route-destination" data={end} looks={dots.destination} />
      <MapShapes id="route-stops" data={marks} looks={dots.stops} />
      <MapShapes
        id="alternative-route-labels"
        data={otherLabels}
        looks={dots.alternatives}
        onPress={choose}
      />
    </>
  );
}

/**
 * The name of a street would hide the line just where the driver looks for it. Letters that nobody sees keep it away,
 * since the map never draws one text over another.
 */
const NO_NAMES: Look[] = [
  {
    id: 'route-without-names',
    type: 'symbol',
    layout: {
      'symbol-placement': 'line',
      'symbol-spacing': 20,
      'text-field': 'o',
      'text-font': LABEL_FONT,
      'text-size': ROUTE_LINE.line,
      'text-allow-overlap': true,
    },
    paint: { 'text-opacity': 0 },
  },
];

const lineData = (coordinates: number[][]) =>
  coordinates.length < 2 ? NOTHING : collect([{ ...lineFeature(coordinates, null), id: 1 }]);

function lineLooks(
  palette: Palette,
  isReplanning: boolean,
): Record<'alternatives' | 'near' | 'far' | 'head', Look[]> {
  const { route, routeCasing, routeAlt, routeAltCasing } = palette;
  const { line, casing, dash, gap, underlay } = ROUTE_LINE;
  // The old way pales while a new one is sought.
  const [lineOpacity, casingOpacity] = isReplanning ? [0.4, 0.4] : [1, 0.9];
  const look = (id: string, cap: string, paint: object): Look => ({
    id,
    type: 'line',
    layout: { 'line-cap': cap, 'line-join': 'round' },
    paint: { ...paint },
  });
  const casingPaint = { 'line-color': routeCasing, 'line-width': casing, 'line-opacity': casingOpacity };
  const linePaint = { 'line-color': route, 'line-width': line, 'line-opacity': lineOpacity };
  return {
    alternatives: [
      look('alternative-route-casing', 'round', { 'line-color': routeAltCasing, 'line-width': 8 }),
      look('alternative-route-line', 'round', { 'line-color': routeAlt, 'line-width': 5 }),
    ],
    near: [look('active-route-casing', 'round', casingPaint), look('active-route-line', 'round', linePaint)],
    // A round end would draw an arc of casing across the near piece.
    far: [
      look('active-route-far-casing', 'butt', casingPaint),
      look('active-route-far-line', 'round', linePaint),
    ],
    head: [
      look('active-route-head-casing', 'butt', casingPaint),
      look('active-route-head-underlay', 'butt', { ...linePaint, 'line-opacity': underlay * lineOpacity }),
      look('active-route-head-line', 'butt', { ...linePaint, 'line-dasharray': [dash / line, gap / line] }),
    ],
  };
}

function dotLooks(palette: Palette): Record<'maneuver' | 'destination' | 'stops' | 'alternatives', Look[]> {
  const { route, routeCasing, maneuver, maneuverEdge, text2, bg } = palette;
  const dot = (id: string, radius: number, fill: string, edge: unknown): Look => ({
    id,
    type: 'circle',
    paint: {
      'circle-radius': radius,
      'circle-color': fill,
      'circle-stroke-color': edge,
      'circle-stroke-width': 3,
    },
  });
  const label = (id: string, size: number, layout: object, paint: object): Look => ({
    id,
    type: 'symbol',
    layout: {
      'text-field': ['get', 'label'],
      'text-font': LABEL_FONT,
      'text-size': size,
      'text-allow-overlap': true,
      ...layout,
    },
    paint: { 'text-color': route, ...paint },
  });
  const ofStop = ['case', ['==', ['get', 'kind'], 'passed'], text2, route];
  return {
    maneuver: [dot('route-next-maneuver-dot', 5, maneuver, maneuverEdge)],
    destination: [dot('route-destination-dot', DESTINATION_DOT.r, route, routeCasing)],
    stops: [
      dot('route-stop-dot', 11, routeCasing, ofStop),
      label('route-stop-label', 13, { 'text-ignore-placement': true }, {}),
    ],
    alternatives: [label('alternative-route-label', 14, {}, { 'text-halo-color': bg, 'text-halo-width': 3 })],
  };
}
