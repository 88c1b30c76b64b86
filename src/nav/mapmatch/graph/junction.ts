import type { RoadExit } from './graphRecords';

/** One way on at a junction, with all that choosing a way asks of the road there. */
export interface WayOn extends RoadExit {
  /** `RoadClass` */
  cls: number;
  /** `EdgeFlag` bits */
  flags: number;
  maxspeedKph: number;
  lengthM: number;
  /** Where that road ends. */
  lat: number;
  lon: number;
}

/**
 * The junction ahead of a traveller. A route search looks at a million of them a second, so one record serves
 * them all: it holds until the next question.
 */
export class Junction {
  lat = Number.NaN;
  lon = Number.NaN;
  /** `NodeFlag` bits */
  flags = 0;
  /** One for each edge end that meets here, the traveller's own road included. */
  ways: readonly WayOn[] = [];
  /** The records of `ways` in a list of each length. */
  private readonly lists: WayOn[][] = [[]];

  get degree(): number {
    return this.ways.length;
  }

  /** Makes so many ways on, for the caller to fill in. */
  resize(ways: number): readonly WayOn[] {
    while (this.lists.length <= ways) this.lists.push([...this.lists[this.lists.length - 1], emptyWay()]);
    this.ways = this.lists[ways];
    return this.ways;
  }
}

function emptyWay(): WayOn {
  // Numbers that can be fractions begin as one, so that the engine never makes the record over.
  return {
    edge: Number.NaN,
    dir: 1,
    turnRad: Number.NaN,
    againstOneway: false,
    restricted: false,
    uTurn: false,
    cls: 0,
    flags: 0,
    maxspeedKph: 0,
    lengthM: Number.NaN,
    lat: Number.NaN,
    lon: Number.NaN,
  };
}
