import { useEffect, useState } from 'react';
import { rad, wrapAngle } from '../../../nav/geo/angle';
import { nowMs } from '../../../platform/clock';
import { type Heading, watchHeading } from '../../../platform/compass';
import { useDisplayRotation } from './displayRotation';

export interface CompassHeading {
  /** Clockwise from north. */
  headingRad: number;
  uncertaintyRad: number;
}

/** How far the compass may be off at each of the platform's accuracy levels. */
const UNCERTAINTY_DEG = [60, 50, 35, 20];

// Each accepted reading draws the screen anew, and the needle never rests.
const MIN_INTERVAL_MS = 100;
const MIN_CHANGE_RAD = rad(2);

interface Reading extends CompassHeading {
  accuracy: number;
  atMs: number;
}

/** What the compass shows after this reading: the one before, if it tells nothing new. */
export function nextReading(
  last: Reading | null,
  { trueHeading, magneticHeading, accuracy }: Heading,
  atMs: number,
): Reading | null {
  const headingDeg = trueHeading >= 0 ? trueHeading : magneticHeading;
  if (!(headingDeg >= 0)) return last;
  const headingRad = rad(headingDeg);
  if (last && last.accuracy === accuracy) {
    const turnRad = Math.abs(wrapAngle(headingRad - last.headingRad));
    if (atMs - last.atMs < MIN_INTERVAL_MS || turnRad < MIN_CHANGE_RAD) return last;
  }
  const uncertaintyRad = rad(UNCERTAINTY_DEG[accuracy] ?? UNCERTAINTY_DEG[0]);
  return { headingRad, uncertaintyRad, accuracy, atMs };
}

/** The way that the screen's upper edge points; null without a compass or while not enabled. */
export function useCompassHeading(enabled: boolean): CompassHeading | null {
  const rotation = useDisplayRotation();
  const [reading, setReading] = useState<Reading | null>(null);

  useEffect(() => {
    if (!enabled) return;
    let isOver = false;
    const watch = watchHeading(heading => {
      if (!isOver) setReading(last => nextReading(last, heading, nowMs()));
    });
    watch.catch(() => setReading(null));
    return () => {
      isOver = true;
      setReading(null);
      watch.then(
        ({ remove }) => remove(),
        () => {},
      );
    };
  }, [enabled]);

  if (!enabled || !reading) return null;
  const { headingRad, uncertaintyRad } = reading;
  return { headingRad: headingRad + rad(rotation), uncertaintyRad };
}
