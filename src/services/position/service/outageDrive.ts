import { rad } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import { poseText } from './driverPlacing';
import { flush } from './feeding';
import { republish } from './publishedDot';
import { publish } from './shownDot';
import type { PositionState } from './state';

/** An emulated car's place is known exactly. */
const EMULATED_SIGMAS = { posSigmaM: 3, headingSigmaRad: rad(3) };

/** A developer withholds the satellites from the navigator, or gives them back. */
export function setSimulatedOutage(s: PositionState, on: boolean): void {
  const { deps, outage, host, shown } = s;
  if (on === outage.on) return;
  if (on) {
    outage.start(deps.nowMs(), host.nav?.stats.obdDistanceM);
    logSimulatedOutage(s);
  } else {
    deps.note(outage.stop(deps.nowMs(), shown.position?.simulatedOutage));
    outage.setTruth(null);
    s.outageIsEmulated = false;
  }
  republish(s);
}

/** An emulated car drives: the dot has no satellites and is measured against the car. Without one, that ends. */
export function setEmulatedDrive(
  s: PositionState,
  truth: (() => LatLon | null) | null,
  place?: (LatLon & { headingRad: number }) | null,
): void {
  const { deps, outage } = s;
  if (!truth) {
    if (s.outageIsEmulated) setSimulatedOutage(s, false);
    outage.setTruth(null);
    return;
  }
  outage.setTruth(truth);
  if (!outage.on) {
    deps.note('emulated drive: gnss withheld, the dot scored against the emulated car');
    setSimulatedOutage(s, true);
    s.outageIsEmulated = true;
  }
  if (place) placeEmulatedCar(s, place);
}

/** For the beginning of each trip file. */
export function logSimulatedOutage({ deps, outage }: PositionState): void {
  if (outage.on) deps.note('sim gnss outage on');
}

function placeEmulatedCar(s: PositionState, pose: LatLon & { headingRad: number }): void {
  if (!s.host.nav) return;
  s.deps.note(`nav position set by the emulated car: ${poseText(pose, '', pose.headingRad)}`);
  const { lat, lon, headingRad } = pose;
  s.host.setPosition({ lat, lon, headingRad, ...EMULATED_SIGMAS });
  flush(s, () => publish(s));
}
