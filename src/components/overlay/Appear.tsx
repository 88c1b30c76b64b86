import { type ReactNode, useEffect, useState } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import Animated, {
  cubicBezier,
  Easing,
  FadeIn,
  Keyframe,
  LinearTransition,
  ReduceMotion,
} from 'react-native-reanimated';
import { onFrame } from '../../platform/clock';
import { useFocused } from '../../platform/screens';
import { useReduceMotion } from '../../theme/reduceMotion';

export const APPEAR_IN_MS = 200;
/** What leaves is no news any more. */
export const APPEAR_OUT_MS = 150;
export const MOVE_MS = 200;

/** The edge from which something comes and to which it leaves; "none" only fades. */
export type AppearFrom = 'top' | 'bottom' | 'none';

/** The last points of the way, downward. */
const OFFSET: Record<AppearFrom, number> = { top: -10, bottom: 10, none: 0 };

// Browsers know curves only as Bézier curves: here cubic out, in, and in-out.
const EASE_OUT = Easing.bezier(0.33, 1, 0.68, 1);
const EASE_IN = Easing.bezier(0.32, 0, 0.67, 0);
const EASE_IN_OUT = Easing.bezier(0.65, 0, 0.35, 1);

/**
 * Fades in and slides, as a style: in a browser, an `entering` animation with a way of its own pins the view to where
 * it entered, and what comes later lies upon it.
 */
const arriving = (from: AppearFrom) => ({
  animationName: {
    from: { opacity: 0, transform: [{ translateY: OFFSET[from] }] },
    to: { opacity: 1, transform: [{ translateY: 0 }] },
  },
  animationDuration: APPEAR_IN_MS,
  animationTimingFunction: cubicBezier(0.33, 1, 0.68, 1),
});

const exiting = (from: AppearFrom) =>
  new Keyframe({
    0: { opacity: 1, transform: [{ translateY: 0 }] },
    100: { opacity: 0, transform: [{ translateY: OFFSET[from] }], easing: EASE_IN },
  })
    .duration(APPEAR_OUT_MS)
    .reduceMotion(ReduceMotion.Never);

// Made once, so that drawing a card makes no animations. Whether they move is decided here and not by the library,
// which would leave out the fading too.
const ARRIVING = { top: arriving('top'), bottom: arriving('bottom'), none: arriving('none') };
const EXITING = { top: exiting('top'), bottom: exiting('bottom'), none: exiting('none') };
const FADING = FadeIn.duration(APPEAR_IN_MS).easing(EASE_OUT).reduceMotion(ReduceMotion.Never);
const MOVE = LinearTransition.duration(MOVE_MS).easing(EASE_IN_OUT).reduceMotion(ReduceMotion.Never);

/** For an animated view of one's own, which fades in where it stands. */
export function useAppearing(from: AppearFrom) {
  return { entering: FADING, exiting: EXITING[useReduceMotion() ? 'none' : from] };
}

export interface AppearProps {
  from: AppearFrom;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Something over a map that comes, goes, and makes room for others. Touches beside its children reach the map. */
export function Appear({ from, style, children }: AppearProps) {
  const isStill = useReduceMotion();
  const isInPlace = useInPlace();
  const isArriving = useArriving(APPEAR_IN_MS);
  const way = isStill ? 'none' : from;
  return (
    <Animated.View
      exiting={EXITING[way]}
      layout={isStill || !isInPlace ? undefined : MOVE}
      style={[style, isArriving && ARRIVING[way]]}
      // As a style it would be lost among the animated ones in a browser.
      pointerEvents="box-none"
    >
      {children}
    </Animated.View>
  );
}

/**
 * Whether the last drawing had a place on the screen. A covered screen has none, and when it is shown again everything
 * on it would fly in from the corner.
 */
function useInPlace(): boolean {
  const isFocused = useFocused();
  const [isInPlace, setInPlace] = useState(false);
  useEffect(() => {
    if (!isFocused) return setInPlace(false);
    return onFrame(() => setInPlace(true));
  }, [isFocused]);
  // At once, or a card would set out for its place on the covered screen and arrive when that is shown again.
  return isFocused && isInPlace;
}

/**
 * Whether a view still needs the style by which it arrives in this time. A browser would play it again whenever a covered
 * screen is back.
 */
export function useArriving(durationMs: number): boolean {
  const [isArriving, setArriving] = useState(true);
  useEffect(() => {
    const timer = setTimeout(() => setArriving(false), durationMs);
    return () => clearTimeout(timer);
  }, [durationMs]);
  return isArriving;
}
