import { wrapAngle } from '../../../geo/angle';
import { sin } from '../../../geo/portableMath';

/** The road that a fix may follow. */
export interface RoadBeside {
  headingRad: number;
  /** How far to the right of it the fix lies. */
  rightM: number;
}

/** Within this a fix is on the road. */
const ON_ROAD_M = 15;
/** So many fixes in a row on the road tell which way the phone faces there. */
const ON_ROAD_FIXES = 5;
const AVERAGED_FIXES = 30;
/** Without a road for so long the fixes are lost. */
const LONGEST_GAP_M = 80;
/** A car that turned by more at once, or away from its road, has left it for another. */
const TURNED_RAD = 0.35;
/** Between two fixes no more than such a share of the way leads aside: else another road lies nearest. */
const ASIDE_SHARE = 0.5;
const ASIDE_M = 10;

/** True fixes differ by less from where the phone's turns lead beside the road. */
const MISS_M = 35;
const MISS_SHARE = 0.03;
const MISSED_FIXES = 3;

/**
 * Finds fixes that leave their road sideways while the phone follows its bends. A car that takes a new road, which the map lacks, feels
 * how it turns away from the old one.
 */
export class LeftRoad {
  /** The latest fixes have left the road without a turn. */
  isLeft = false;
  /** From the way that the phone faces to that of the road. */
  private offRad = 0;
  private onRoad = 0;
  private missed = 0;
  private last: { wayM: number; rightM: number; turnedRad: number } | null = null;
  /** Where the phone's turns would have led beside the road, and since when. */
  private ledM = 0;
  private fromM = 0;

  restart(): void {
    this.isLeft = false;
    this.onRoad = 0;
    this.missed = 0;
    this.last = null;
  }

  /** Takes the road beside a fix, after so long a way. */
  note(road: RoadBeside | null, wayM: number, turnedRad: number): void {
    if (!this.followsRoad(road, wayM, turnedRad)) this.restart();
    if (!road) return;
    const { headingRad, rightM } = road;
    const stepM = this.last ? wayM - this.last.wayM : 0;
    this.last = { wayM, rightM, turnedRad };
    const awayRad = wrapAngle(this.offRad - (headingRad - turnedRad));
    if (Math.abs(rightM) <= ON_ROAD_M) {
      this.onRoad += 1;
      this.offRad = wrapAngle(this.offRad - awayRad / Math.min(this.onRoad, AVERAGED_FIXES));
      this.ledM = 0;
      this.fromM = wayM;
    } else if (this.onRoad < ON_ROAD_FIXES) {
      this.onRoad = 0;
    } else {
      this.ledM += stepM * sin(awayRad);
    }
    const isMissed = Math.abs(rightM - this.ledM) > MISS_M + MISS_SHARE * (wayM - this.fromM);
    this.missed = this.onRoad >= ON_ROAD_FIXES && isMissed ? this.missed + 1 : 0;
    this.isLeft = this.missed >= MISSED_FIXES;
  }

  /** Whether it is the same road as before, and the car has not turned off it. */
  private followsRoad(road: RoadBeside | null, wayM: number, turnedRad: number): boolean {
    const { last } = this;
    if (!last) return true;
    if (!road) return wayM - last.wayM <= LONGEST_GAP_M;
    const awayRad = wrapAngle(this.offRad - (road.headingRad - turnedRad));
    const turned = Math.max(Math.abs(awayRad), Math.abs(wrapAngle(turnedRad - last.turnedRad)));
    const mostAsideM = ASIDE_M + ASIDE_SHARE * (wayM - last.wayM);
    return turned <= TURNED_RAD && Math.abs(road.rightM - last.rightM) <= mostAsideM;
  }
}
