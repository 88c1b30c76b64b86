import { useEffect, useEffectEvent } from 'react';
import { StyleSheet } from 'react-native';
import Animated, {
  Easing,
  ReduceMotion,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated';
import { useFocused } from '../../platform/screens';
import { MapBlur } from '../../theme/glass';
import { useSheetClosing } from '../../theme/sheetClosing';

const FADE = { duration: 150, easing: Easing.inOut(Easing.ease), reduceMotion: ReduceMotion.Never };

/** Blurs the home screen while a sheet lies over it, and lets it come back as soon as the sheet starts to go. */
export function SheetBlur() {
  const opacity = useSharedValue(0);
  const isClosing = useSheetClosing();
  const isClear = useFocused() || isClosing;
  const change = useEffectEvent(() => {
    // What covered the screen may have gone at once, as pages do in a browser: the map has been in sight since then.
    opacity.value = isClear && !isClosing ? 0 : withTiming(isClear ? 0 : 1, FADE);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the end of the closing changes nothing
  useEffect(() => change(), [isClear]);
  const look = useAnimatedStyle(() => ({ opacity: opacity.value }));
  return (
    <Animated.View style={[styles.cover, look]}>
      <MapBlur intensity={40} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  cover: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
