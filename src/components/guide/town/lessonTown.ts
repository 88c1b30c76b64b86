import type { TextKey } from '../../../i18n/strings';
import { rad } from '../../../nav/geo/angle';
import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import type { IconName } from '../../../platform/symbolIcon';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { routeManeuvers } from '../../../services/routing/search/maneuvers';
import { planRoute } from '../../../services/routing/search/routeSearch';
import type { Point, Rectangle } from '../map/drawing';
import { MemoryRoadGraph, type Way } from './memoryRoadGraph';

/** The town's drawing is so many units wide and high; x runs east, y south. */
export const W = 358;
export const H = 520;
/** Lessons leave this much of it to the route banner. */
export const TOP = 120;

const METRES_PER_UNIT = 5;
/** How far streets reach beyond the drawing. */
const BEYOND = 10;

const northSouth = [
  { x: 100, cls: RoadClass.primary },
  { x: 280, cls: RoadClass.residential },
];
const westEast = [
  { y: 210, cls: RoadClass.residential },
  { y: 320, cls: RoadClass.primary },
  { y: 425, cls: RoadClass.residential },
];

export const PARKS: readonly Rectangle[] = [
  { x: 114, y: 224, w: 152, h: 82 },
  { x: 114, y: 110, w: 152, h: 86 },
];

export const BLOCKS: readonly Rectangle[] = [
  { x: 14, y: 224, w: 72, h: 82 },
  { x: 14, y: 334, w: 72, h: 77 },
  { x: 14, y: 439, w: 72, h: 90 },
  { x: 114, y: 334, w: 152, h: 77 },
  { x: 114, y: 439, w: 152, h: 90 },
  { x: 294, y: 224, w: 70, h: 82 },
  { x: 294, y: 334, w: 70, h: 77 },
  { x: 294, y: 439, w: 70, h: 90 },
  { x: 14, y: 110, w: 72, h: 86 },
  { x: 294, y: 110, w: 70, h: 86 },
  { x: 14, y: -10, w: 72, h: 96 },
  { x: 114, y: -10, w: 152, h: 96 },
  { x: 294, y: -10, w: 70, h: 96 },
];

/** Where the lesson's car starts, on the western main street. */
export const CAR: Point = { x: 100, y: 470 };

export interface TownPlace {
  icon: IconName;
  name: TextKey;
  at: Point;
}

export const PLACES: readonly TownPlace[] = [
  { icon: 'home', name: 'placeHome', at: { x: 320, y: 170 } },
  { icon: 'work', name: 'placeWork', at: { x: 30, y: 375 } },
];

export const townFrame = new LocalFrame({ lat: 50.45, lon: 30.52 });

export function toCoordinate({ x, y }: Point): LatLon {
  return townFrame.toCoordinate(METRES_PER_UNIT * x, -METRES_PER_UNIT * y);
}

function toPoint(place: LatLon): Point {
  const [east, north] = townFrame.toEnu(place);
  return { x: east / METRES_PER_UNIT, y: -north / METRES_PER_UNIT };
}

/** The streets of one class, as the path of a drawing. */
export function roads(cls: RoadClass): string {
  const isShown = (street: { cls: RoadClass }) => street.cls === cls;
  return [
    ...northSouth.filter(isShown).map(({ x }) => `M${x} ${-BEYOND} V${H + BEYOND}`),
    ...westEast.filter(isShown).map(({ y }) => `M${-BEYOND} ${y} H${W + BEYOND}`),
  ].join(' ');
}

export const townGraph = new MemoryRoadGraph(townFrame, [
  ...northSouth.map(({ x, cls }): Way => {
    const ys = [-BEYOND, ...westEast.map(({ y }) => y), H + BEYOND];
    return { cls, points: ys.map(y => toCoordinate({ x, y })) };
  }),
  ...westEast.map(({ y, cls }): Way => {
    const xs = [-BEYOND, ...northSouth.map(({ x }) => x), W + BEYOND];
    return { cls, points: xs.map(x => toCoordinate({ x, y })) };
  }),
]);

export interface TownRoute {
  snapshot: RouteSnapshot;
  /** The route as the path of a drawing; empty when there is none. */
  path: string;
}

/** Plans as on a real drive, for a car that stands facing so many degrees clockwise from north. */
export function plan(from: Point, to: Point, headingDeg: number, planId: number): TownRoute {
  const destination = toCoordinate(to);
  const start = { ...toCoordinate(from), headingRad: rad(headingDeg) };
  const result = planRoute(townGraph, townFrame, start, destination);
  const route = { destination, stops: [], planId, planReason: 'new' as const, replanning: false };
  if (result.status === 'failed') {
    return { snapshot: { ...route, status: 'failed', failure: result.reason }, path: '' };
  }
  const maneuvers = routeManeuvers(townGraph, result.plan);
  return {
    snapshot: { ...route, status: 'active', plan: result.plan, maneuvers },
    path: result.plan.coordinates.map(pathStep).join(' '),
  };
}

function pathStep(place: LatLon, index: number): string {
  const { x, y } = toPoint(place);
  return `${index === 0 ? 'M' : 'L'}${x.toFixed(1)} ${y.toFixed(1)}`;
}
