import type { LatLon, LocalFrame } from '../../geo/frame';
import type { DrEkf } from '../ekf';
import type { KnownPlace } from '../integrity/seenFix';
import type { Anchor } from './anchor';
import type { NavState } from './navState';
import { TrackedFilter } from './trackedFilter';

// Who holds the car's place: a filter once the heading is known, before that an anchor. Never both.

/** Read-only for everybody else. */
type Held = {
  -readonly [Key in 'frame' | 'filter' | 'twin' | 'anchor' | 'speedScale' | 'offRoadAtM']: NavState[Key];
};

/** The heading is known, or known better: this filter takes over. */
export function holdBy(s: NavState, ekf: DrEkf): void {
  const held: Held = s;
  const filter = new TrackedFilter(ekf);
  if (s.lastTUs !== null) filter.remember(s.lastTUs);
  const { prior, odometry } = s.config.mapMatchTwin;
  held.filter = filter;
  held.twin = prior || odometry ? filter.clone() : null;
  held.anchor = null;
  s.alignment.restart();
  s.satellites.restart();
}

/**
 * Gives the filter up for a place without a heading, or for none at all. What it learnt of the car's speed outlives it, unless
 * nothing but a few fixes taught it.
 */
export function fallBackTo(s: NavState, anchor: Anchor | null): void {
  const held: Held = s;
  if (s.filter && anchor && s.integrity.firstWay.length === 0) {
    const { ks, ksVar, so, soVar } = s.filter.ekf.params();
    held.speedScale = { ks, ksVar, so, soVar };
  }
  held.filter = null;
  held.twin = null;
  held.anchor = anchor;
  held.offRoadAtM = null;
  s.alignment.restart();
  s.satellites.restart();
  s.parked.restart();
  s.storedPose.settle();
}

/** Makes the frame everyone's. */
export function adoptFrame(s: NavState, frame: LocalFrame): void {
  if (s.frame === frame) return;
  const held: Held = s;
  held.frame = frame;
  s.map.roads.graph?.setFrame(frame);
}

/** A better place is known, though still no heading. */
export function anchorAt(s: NavState, anchor: Anchor): void {
  const held: Held = s;
  held.anchor = anchor;
}

/** The filter starts beside the roads, and that is no mistake. */
export function startsOffRoad(s: NavState): void {
  const held: Held = s;
  held.offRoadAtM = s.startedAtM;
}

/** What earlier drives taught of this car's speed; it serves the next start of the filter. */
export function setSpeedScalePrior(s: NavState, ks: number, ksVar: number): void {
  const held: Held = s;
  held.speedScale = { ks, ksVar };
}

/** A place that the judge may start from, known by another word than that of satellites. */
export function knownPlace(s: NavState, { lat, lon }: LatLon, sigmaM: number): KnownPlace {
  const { obdDistanceM: distanceM, unknownSpeedS } = s.stats;
  return { tUs: s.lastTUs ?? 0, lat, lon, sigmaM, distanceM, unknownSpeedS };
}
