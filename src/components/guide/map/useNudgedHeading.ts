import { useEffect, useState } from 'react';
import { type Heading, watchHeading } from '../../../platform/compass';

/** A drawing follows half of the phone's turn, and no farther than this. */
const SHARE = 0.5;
const FARTHEST_DEG = 20;
/** Smaller changes aren't worth a new drawing. */
const STEP_DEG = 1;

/** The heading with a little of the phone's own turn, so that a drawn map feels alive in the hand. */
export function useNudgedHeading(headingDeg: number): number {
  const [nudgeDeg, setNudge] = useState(0);
  useEffect(() => {
    let firstDeg: number | undefined;
    const follow = (heading: Heading) => {
      const nowDeg = heading.trueHeading >= 0 ? heading.trueHeading : heading.magneticHeading;
      if (!(nowDeg >= 0)) return;
      firstDeg ??= nowDeg;
      const turnedDeg = ((nowDeg - firstDeg + 540) % 360) - 180;
      const next = Math.min(FARTHEST_DEG, Math.max(-FARTHEST_DEG, SHARE * turnedDeg));
      setNudge(shown => (Math.abs(next - shown) < STEP_DEG ? shown : next));
    };
    const watch = watchHeading(follow);
    // Without a compass the drawing stands still.
    watch.catch(() => {});
    return () => {
      watch.then(
        ({ remove }) => remove(),
        () => {},
      );
    };
  }, []);
  return headingDeg + nudgeDeg;
}
