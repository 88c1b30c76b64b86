/*
 * Draws two endless marks, a disc-shaped ring that grows while it fades and a bar that crosses a
 * thin track. Both take a shared value from useLoop and turn it into an animated style, so a
 * running loop needs no React render. With reduced motion the value rests at 0: the ring stands
 * still at its faint start, and the bar stays outside its track.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated, {
  cancelAnimation,
  Easing,
  type EasingFunction,
  ReduceMotion,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated';
import { useReduceMotion } from '../../theme/reduceMotion';

const PULSE_MS = 1400;
const SWEEP_MS = 1300;
const FADING_OUT = Easing.out(Easing.quad);
const GLIDING = Easing.inOut(Easing.quad);

/** Runs from 0 to 1 again and again; stays 0 for those who want less motion. */
export function useLoop(durationMs: number, easing: EasingFunction): SharedValue<number> {
  const value = useSharedValue(0);
  const isStill = useReduceMotion();
  useEffect(() => {
    // A cancelled animation leaves the value where it stopped, so without this reset a new loop
    // would start from there, and a still mark would freeze halfway.
    value.value = 0;
    if (isStill) return;
    const round = withTiming(1, { duration: durationMs, easing, reduceMotion: ReduceMotion.Never });
    // -1 repeats without end, and false jumps back to 0 instead of running backwards.
    value.value = withRepeat(round, -1, false, undefined, ReduceMotion.Never);
    return () => cancelAnimation(value);
  }, [value, durationMs, easing, isStill]);
  return value;
}

/** A ring that leaves a disc of this size and fades. */
export function PlanningPulse({ color, size }: { color: string; size: number }) {
  const loop = useLoop(PULSE_MS, FADING_OUT);
  const look = useAnimatedStyle(() => ({
    opacity: 0.45 * (1 - loop.value),
    transform: [{ scale: 1 + 0.45 * loop.value }],
  }));
  return <Animated.View style={[styles.pulse, { backgroundColor: color, borderRadius: size / 2 }, look]} />;
}

/** A bar that glides along its track. */
export function PlanningSweep({ color }: { color: string }) {
  const loop = useLoop(SWEEP_MS, GLIDING);
  const [width, setWidth] = useState(0);
  // A track of 300 gets a bar of 105, which moves from -105 to 300. It is out of sight at both
  // ends, so the jump back doesn't show. A track of 40 gets the minimum of 24.
  const barWidth = Math.max(24, 0.35 * width);
  const look = useAnimatedStyle(() => ({
    transform: [{ translateX: loop.value * (width + barWidth) - barWidth }],
  }));
  return (
    <View style={styles.track} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
      <View style={[StyleSheet.absoluteFill, { backgroundColor: color, opacity: 0.18 }]} />
      {width > 0 && <Animated.View style={[styles.bar, { width: barWidth, backgroundColor: color }, look]} />}
    </View>
  );
}

const styles = StyleSheet.create({
  pulse: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  track: { height: 3, marginTop: 6, borderRadius: 1.5, overflow: 'hidden' },
  bar: { height: '100%' },
});
