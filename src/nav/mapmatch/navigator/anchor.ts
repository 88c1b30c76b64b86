import type { LatLon } from '../../geo/frame';
import type { NavSpeed } from '../inputs';
import type { Step } from './step';

/** After so long without a reading the car may have driven on, or not. */
const BLIND_US = 60_000_000;

interface AnchorPlace {
  coord: LatLon;
  sigma: number;
  /** Who had the car there; the network knows least of it. */
  from: 'satellites' | 'network' | 'driver' | 'reckoning';
  distanceM?: number;
}

/** The best place known before there is a heading, and what was driven since. */
export class Anchor {
  readonly coord: LatLon;
  readonly sigma: number;
  readonly from: AnchorPlace['from'];
  distanceM: number;
  /** The car may have driven on unseen, so the place says little by now. */
  blind = false;

  constructor(
    { coord: { lat, lon }, sigma, from, distanceM = 0 }: AnchorPlace,
    /** When it was set, or the last time after that the car's speed was known; null before any input. */
    private speedKnownUs: number | null,
  ) {
    this.coord = { lat, lon };
    this.sigma = sigma;
    this.from = from;
    this.distanceM = distanceM;
  }

  grow({ tUs, dtS }: Step, lastSpeed: NavSpeed | null): void {
    this.speedKnownUs = Math.max(this.speedKnownUs ?? tUs, lastSpeed?.tUs ?? 0);
    if (tUs - this.speedKnownUs >= BLIND_US) this.blind = true;
    // A stale reading is better than none: the car hardly stops the moment its adapter falls silent.
    if (lastSpeed && tUs - lastSpeed.tUs < BLIND_US) this.distanceM += Math.abs(lastSpeed.speedMps) * dtS;
  }
}
