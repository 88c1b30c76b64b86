import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated, { cubicBezier } from 'react-native-reanimated';
import { useReduceMotion } from '../../theme/reduceMotion';

// The platform's own animations: they go on while the app is busy with the search that they tell of, and cost it nothing.
// Browsers know curves only as Bézier curves: here quadratic out and in.
const EASE_OUT = cubicBezier(1 / 3, 2 / 3, 2 / 3, 1);
const EASE_IN = cubicBezier(1 / 3, 0, 2 / 3, 1 / 3);

const PULSING = {
  animationName: {
    from: { opacity: 0.45, transform: [{ scale: 1 }] },
    to: { opacity: 0, transform: [{ scale: 1.45 }] },
  },
  animationDuration: 1400,
  animationIterationCount: 'infinite',
  animationTimingFunction: EASE_OUT,
} as const;

/** A ring that leaves a disc of this size and fades. */
export function PlanningPulse({ color, size }: { color: string; size: number }) {
  const isStill = useReduceMotion();
  const look = { backgroundColor: color, borderRadius: size / 2 };
  return <Animated.View style={[styles.pulse, look, !isStill && PULSING]} />;
}

const gliding = (from: number, to: number) =>
  ({
    animationName: {
      from: { transform: [{ translateX: from }], animationTimingFunction: EASE_IN },
      '50%': { transform: [{ translateX: (from + to) / 2 }], animationTimingFunction: EASE_OUT },
      to: { transform: [{ translateX: to }] },
    },
    animationDuration: 1300,
    animationIterationCount: 'infinite',
  }) as const;

/** A bar that glides along its track. */
export function PlanningSweep({ color }: { color: string }) {
  const isStill = useReduceMotion();
  const [width, setWidth] = useState(0);
  const barWidth = Math.max(24, 0.35 * width);
  const way = useMemo(() => gliding(-barWidth, width), [barWidth, width]);
  return (
    <View style={styles.track} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
      <View style={[StyleSheet.absoluteFill, { backgroundColor: color, opacity: 0.18 }]} />
      {width > 0 && !isStill && (
        <Animated.View style={[styles.bar, { width: barWidth, backgroundColor: color }, way]} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  pulse: { ...StyleSheet.absoluteFill, opacity: 0.45, pointerEvents: 'none' },
  track: { height: 3, marginTop: 6, borderRadius: 1.5, overflow: 'hidden' },
  bar: { height: '100%' },
});
