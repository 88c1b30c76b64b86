import type { RoadExit, RoadGraph } from '../graph/graphRecords';
import { Cloud } from './cloud';
import { DueWork } from './dueWork';
import { FixSpacing } from './fixSpacing';
import type { MapMatchConfig } from './mapMatchConfig';
import { Odometer } from './odometer';
import type { OtherPlaces } from './otherPlaces';
import { Rng } from './rng';

export interface Circle {
  e: number;
  n: number;
  radiusM: number;
}

/** The part of one road that lies in a circle: metres along its edge. */
export interface RoadSpan {
  edge: number;
  fromM: number;
  toM: number;
}

/** All roads in a circle, laid end to end. */
export interface RoadSpans {
  circle: Circle;
  spans: RoadSpan[];
  /** Length of the spans before each. */
  starts: number[];
  totalM: number;
}

/** The ways on from one edge in one direction, with the running sum of their probabilities. */
export interface ExitChoice {
  exits: RoadExit[];
  shares: number[];
}

/** What the cloud forgets as it gathers. */
export interface Unsettled {
  /** The car may be so far from where the cloud gathers. */
  leastM: number;
  /** The odometer when that was last said. */
  atM: number;
  elsewhere: OtherPlaces | null;
}

/** Everything the filter knows; each module beside this one works on its own part of it. */
export interface FilterState {
  readonly graph: RoadGraph;
  readonly config: MapMatchConfig;
  readonly random: Rng;

  readonly cloud: Cloud;

  /** Where an unresolved start searches, and the odometer when that was last said. */
  region: (Circle & { atM: number }) | null;
  regionSpans: RoadSpans | null;

  readonly car: Odometer;
  /** The car's speed is unknown, so each particle has one of its own. */
  speedsDiffer: boolean;
  unsettled: Unsettled | null;

  lostTurn: boolean;

  readonly due: DueWork;
  readonly fixSpacing: FixSpacing;
  readonly exitCache: Map<number, ExitChoice>;
}

export function newState(graph: RoadGraph, config: MapMatchConfig): FilterState {
  return {
    graph,
    config,
    random: new Rng(config.seed),
    cloud: new Cloud(config.particles),
    region: null,
    regionSpans: null,
    car: new Odometer(config),
    speedsDiffer: false,
    unsettled: null,
    lostTurn: false,
    due: new DueWork(config),
    fixSpacing: new FixSpacing(config),
    exitCache: new Map(),
  };
}
