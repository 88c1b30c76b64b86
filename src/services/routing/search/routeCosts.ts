import { rad } from '../../../nav/geo/angle';
import { EdgeFlag, NodeFlag, RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import { nodeDegree } from '../../../nav/mapmatch/graph/roadGraph';

// Taken out of their tables once: the search asks for them a million times a second.
const { attributes, link, roundabout, unpaved, urban, signals, city, bigCity } = EdgeFlag;
const { minorService, private: privateRoad } = EdgeFlag;
const { motorway, trunk, secondary, tertiary, track, road } = RoadClass;
const { signals: nodeSignals } = NodeFlag;

/**
 * What a route search pays, all in seconds in the end. The speeds and shares are those that a car keeps on average,
 * not the limits; the penalties keep routes off roads that are open but not meant for passing through.
 */
export const DEFAULT_ROUTE_COSTS = {
  /** By `RoadClass`, where the map tells nothing more of a road. */
  speedKph: [110, 90, 60, 50, 45, 35, 25, 8, 12, 10, 20] as readonly number[],
  /** By `RoadClass`: nobody keeps more on average, whatever the limit. */
  capKph: [120, 110, 100, 90, 80, 60, 30, 10, 15, 15, 30] as readonly number[],
  /** Share of the speed on ramps. */
  linkFactor: 0.6,
  roundaboutMaxKph: 30,
  /** Passing where three or more roads meet. */
  junctionS: 2,
  /** Turns below this are no turns, and from `sharpRad` on they are sharp. */
  straightRad: rad(30),
  sharpRad: rad(120),
  rightS: 8,
  /** Left turns wait for the oncoming cars. */
  leftS: 15,
  sharpRightS: 15,
  sharpLeftS: 20,
  uTurnS: 30,
  /** Starting against the car's heading; a moving car has to find a place to turn first. */
  turnaroundS: 60,
  turnaroundMovingS: 300,
  /** Entering roads that only lead to somebody's door. */
  privateS: 600,
  minorServiceS: 60,
  trackS: 120,
  /** What is there for when nothing else leads on. */
  lastResortS: 1800,
  /** Limits where no sign is mapped. */
  urbanLimitKph: 50,
  ruralLimitKph: 90,
  motorwayLimitKph: 130,
  /** Speed kept as a share of the limit. */
  ruralLimitShare: 1.1,
  townMainLimitShare: 1.3,
  townLimitShare: 1,
  cityLimitShare: 0.9,
  bigCityMainLimitShare: 1.15,
  bigCityMainMaxKph: 70,
  unpavedMaxKph: 30,
  /** Waiting at lights: at a junction, and at a crossing for pedestrians. */
  signalS: 15,
  crossingSignalS: 5,
  /** Factor on the main roads of big cities, for the time of day. */
  congestion: 1,
};
export type RouteCosts = typeof DEFAULT_ROUTE_COSTS;

/** What the costs read of a road. */
export interface CostedRoad {
  /** `RoadClass` */
  cls: number;
  /** `EdgeFlag` bits */
  flags: number;
  /** 0 for none. */
  maxspeedKph: number;
  lengthM: number;
}

/** Expected speed. */
export function edgeSpeedMps({ cls, flags, maxspeedKph }: CostedRoad, costs: RouteCosts): number {
  let kph: number;
  if (flags & attributes) {
    const limit = maxspeedKph || assumedLimitKph(cls, flags, costs);
    kph = Math.min(limit * limitShare(cls, flags, costs), ofClass(costs.capKph, cls));
    if (isBigCityMain(cls, flags)) kph = Math.min(kph, costs.bigCityMainMaxKph);
    if (flags & unpaved) kph = Math.min(kph, costs.unpavedMaxKph);
  } else {
    kph = ofClass(costs.speedKph, cls);
  }
  if (flags & link) kph *= costs.linkFactor;
  if (flags & roundabout) kph = Math.min(kph, costs.roundaboutMaxKph);
  return kph / 3.6;
}

function assumedLimitKph(cls: number, flags: number, costs: RouteCosts): number {
  if (cls === motorway) return costs.motorwayLimitKph;
  return flags & urban ? costs.urbanLimitKph : costs.ruralLimitKph;
}

function limitShare(cls: number, flags: number, costs: RouteCosts): number {
  if (isBigCityMain(cls, flags)) return costs.bigCityMainLimitShare;
  if (flags & city) return costs.cityLimitShare;
  if (!(flags & urban)) return costs.ruralLimitShare;
  return cls <= secondary ? costs.townMainLimitShare : costs.townLimitShare;
}

function isBigCityMain(cls: number, flags: number): boolean {
  return (flags & bigCity) !== 0 && cls >= trunk && cls <= secondary;
}

function ofClass(table: readonly number[], cls: number): number {
  return cls < table.length ? table[cls] : table[road];
}

/** Time to drive so many metres of a road. */
export function edgeSeconds(edge: CostedRoad, metres: number, costs: RouteCosts): number {
  const { cls, flags, lengthM } = edge;
  let seconds = metres / edgeSpeedMps(edge, costs);
  const hasLight = (flags & attributes) !== 0 && (flags & signals) !== 0;
  if (hasLight && lengthM > 0) seconds += (costs.crossingSignalS * Math.min(metres, lengthM)) / lengthM;
  const isBusy = (flags & bigCity) !== 0 && cls >= trunk && cls <= tertiary;
  return isBusy ? seconds * costs.congestion : seconds;
}

/** The highest speed on any road, with or without roads that have their attributes. */
export function maxSpeedMps(costs: RouteCosts, attributes = true): number {
  return Math.max(...(attributes ? costs.capKph : costs.speedKph)) / 3.6;
}

export function turnSeconds(turnRad: number, costs: RouteCosts): number {
  const angle = Math.abs(turnRad);
  if (angle < costs.straightRad) return 0;
  if (angle < costs.sharpRad) return turnRad > 0 ? costs.rightS : costs.leftS;
  return turnRad > 0 ? costs.sharpRightS : costs.sharpLeftS;
}

interface PassedNode {
  /** `NodeFlag` bits */
  flags: number;
  degree?: number;
  edges?: readonly unknown[];
}

/** Time to pass a node into one of its exits. On a `priority` road the others wait. */
export function passSeconds(
  node: PassedNode,
  exit: { uTurn: boolean; turnRad: number },
  costs: RouteCosts,
  priority = false,
): number {
  if (exit.uTurn) return costs.uTurnS;
  const isJunction = (node.degree ?? nodeDegree(node)) >= 3;
  const hasLights = (node.flags & nodeSignals) !== 0;
  if (!isJunction) return hasLights ? costs.crossingSignalS : 0;
  const lights = hasLights ? costs.signalS : 0;
  const turn = turnSeconds(exit.turnRad, costs);
  return priority && turn === 0 ? lights : costs.junctionS + turn + lights;
}

/**
 * Whether the way from a road of class `cls` into the exit at `index` outranks every road that joins it there.
 * `classes` are those of the exits' roads.
 */
export function onPriorityRoad(
  cls: number,
  index: number,
  exits: readonly { uTurn: boolean }[],
  classes: ArrayLike<number>,
): boolean {
  const own = Math.max(cls, classes[index]);
  for (let i = 0; i < exits.length; i++) {
    if (i !== index && !exits[i].uTurn && classes[i] <= own) return false;
  }
  return true;
}

/** The price of going into a road that is not for passing through. */
export function entrySeconds({ cls, flags }: { cls: number; flags: number }, costs: RouteCosts): number {
  let seconds = cls === track ? costs.trackS : 0;
  if (flags & privateRoad) seconds += costs.privateS;
  if (flags & minorService) seconds += costs.minorServiceS;
  return seconds;
}

/** From which hour of a working day which factor holds. */
const RUSH_HOURS: readonly (readonly [hour: number, factor: number])[] = [
  [0, 1],
  [7, 1.15],
  [8, 1.3],
  [9, 1.1],
  [10, 1],
  [17, 1.4],
  [19, 1.15],
  [20, 1],
];

/** How much longer a drive through a big city takes; Monday is 0, and 17.5 is half past five. */
export function congestion(weekday: number, hour: number): number {
  return weekday >= 5 ? 1 : RUSH_HOURS.findLast(([from]) => from <= hour)![1];
}

/** How much longer a drive through a big city takes now, by the clock on the wall. */
export function congestionAt(date: Date): number {
  return congestion((date.getDay() + 6) % 7, date.getHours() + date.getMinutes() / 60);
}
