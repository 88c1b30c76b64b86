import type { LatLon } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import type { ShownPosition } from '../../position/shownPosition';
import { isStanding } from './carPosition';

/** Within this distance it is still the same stand: positions waver, and cars are parked in a few moves. */
const SAME_PLACE_M = 30;

/** Where the car last stood, and for how long. */
export class LastStand {
  private last: { at: LatLon; sinceMs: number; untilMs: number } | null = null;

  moved(position: ShownPosition): void {
    if (!isStanding(position)) return;
    const { last } = this;
    const { timestamp } = position;
    if (last && haversineM(last.at, position) <= SAME_PLACE_M) last.untilMs = timestamp;
    else this.last = { at: position, sinceMs: timestamp, untilMs: timestamp };
  }

  /** Zero when it was farther than that from the place. */
  lastedMs(place: LatLon, withinM: number): number {
    const { last } = this;
    return last && haversineM(last.at, place) <= withinM ? last.untilMs - last.sinceMs : 0;
  }
}
