import type { LatLon } from '../../../nav/geo/frame';
import { bearingRad } from '../../../nav/geo/geodesy';
import type { Maneuver } from '../../routing/maneuver';
import { MeasuredLine } from '../../routing/measuredLine';
import type { RouteSnapshot } from '../../routing/routeSnapshot';
import { turnSpeedMps } from '../announcer';

const CRUISE_MPS = 50 / 3.6;
const SPEEDING_MPS = 90 / 3.6;
const SPEED_UP_MPS2 = 1.5;
const BRAKE_MPS2 = 1.8;
const STOP_S = 12;

/** The driver speeds where the next turn is far, for most of the way there. */
const SPEEDS_OVER_M = 800;
const SPEEDS_AFTER_M = 150;
const SPEEDS_UNTIL_M = 400;

/** Follows a route: slows down for its turns, waits at its stops, and speeds once, on the longest stretch. */
export class Driver {
  alongM = 0;
  speedMps = 0;
  readonly line: MeasuredLine;
  /** Metres along the route; null where no stretch is long enough. */
  readonly speeding: { fromM: number; toM: number } | null;
  private readonly lengthM: number;
  private readonly ahead: Maneuver[];
  private waitedS = 0;

  constructor({ plan, maneuvers }: RouteSnapshot) {
    this.line = new MeasuredLine(plan!);
    this.lengthM = plan!.lengthM;
    this.ahead = maneuvers!.filter(({ atM }) => atM > 0);
    this.speeding = longestStretch(maneuvers!);
  }

  get place(): LatLon & { headingRad: number } {
    const lineM = this.alongM * this.line.scale;
    const at = this.line.pointAt(lineM);
    return { ...at, headingRad: bearingRad(this.line.pointAt(lineM - 2), this.line.pointAt(lineM + 2)) };
  }

  advance(seconds: number, limitMps = CRUISE_MPS): void {
    const { speeding, ahead, alongM } = this;
    const isSpeeding = speeding && alongM > speeding.fromM && alongM < speeding.toM;
    const wishedMps = isSpeeding ? SPEEDING_MPS : Math.min(CRUISE_MPS, limitMps);
    const slowedMps = ahead.map(({ kind, atM }) => {
      const atTurnMps = kind === 'stop' ? 0 : turnSpeedMps(kind);
      return Math.sqrt(atTurnMps ** 2 + 2 * BRAKE_MPS2 * Math.max(0, atM - alongM));
    });
    const fastestMps = Math.max(this.speedMps - BRAKE_MPS2 * seconds, wishedMps);
    this.speedMps = Math.min(this.speedMps + SPEED_UP_MPS2 * seconds, fastestMps, ...slowedMps);
    this.alongM = Math.min(this.lengthM, alongM + this.speedMps * seconds);
    const [next] = ahead;
    if (!next || this.alongM < next.atM - 1) return;
    if (next.kind === 'stop') this.waitedS += seconds;
    if (next.kind === 'stop' && this.waitedS < STOP_S) return;
    this.waitedS = 0;
    ahead.shift();
  }
}

function longestStretch(maneuvers: readonly Maneuver[]): Driver['speeding'] {
  const stretches = maneuvers.slice(1).map(({ atM }, i) => ({ fromM: maneuvers[i].atM, toM: atM }));
  const [longest] = stretches.sort((a, b) => b.toM - b.fromM - (a.toM - a.fromM));
  if (longest.toM - longest.fromM < SPEEDS_OVER_M) return null;
  return { fromM: longest.fromM + SPEEDS_AFTER_M, toM: longest.toM - SPEEDS_UNTIL_M };
}
