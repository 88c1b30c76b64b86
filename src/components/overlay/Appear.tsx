import { type ReactNode, useEffect, useState } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { MovingView } from '../../platform/movingView';
import { useReduceMotion } from '../../theme/reduceMotion';

/** The edge from which something comes and to which it leaves; "none" only fades. */
export type AppearFrom = 'top' | 'bottom' | 'none';

/** The last points of the way, downward. */
const WAY_PT: Record<AppearFrom, number> = { top: -10, bottom: 10, none: 0 };

export interface AppearProps {
  from: AppearFrom;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Something over a map that comes, goes, and makes room for others. Touches beside its children reach the map. */
export function Appear({ from, style, children }: AppearProps) {
  const isStill = useReduceMotion();
  return (
    <MovingView wayPt={isStill ? 0 : WAY_PT[from]} glides={!isStill} style={style}>
      {children}
    </MovingView>
  );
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
