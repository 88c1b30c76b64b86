import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated, {
  cancelAnimation,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withTiming,
} from 'react-native-reanimated';
import { scheduleOnRN } from 'react-native-worklets';
import { MAP_CREDIT } from '../../config/mapFinish';
import { Colors, type Scheme } from '../../theme/palette';
import { T } from '../../theme/text';

/** Points that a screen keeps free for the credit under its own controls. */
export const MAP_CREDIT_HEIGHT = 20;

const SHOWN_MS = 5000;
const FADE_MS = 600;

export interface MapCreditProps {
  /** Points from the parent's edges; with both sides given the credit stands in the middle between them. */
  at: { top?: number; bottom?: number; left?: number; right?: number; maxWidth?: number };
  scheme: Scheme;
  /** The map has loaded: the credit may go in a while. */
  start: boolean;
}

/** Whose data the map shows, for the first seconds. */
export function MapCredit({ at, scheme, start }: MapCreditProps) {
  const [gone, setGone] = useState(false);
  const opacity = useSharedValue(1);
  const fading = useAnimatedStyle(() => ({ opacity: opacity.get() }));
  const { text2, bg } = Colors[scheme];

  useEffect(() => {
    if (!start) return;
    const fade = withTiming(0, { duration: FADE_MS }, finished => {
      if (finished) scheduleOnRN(setGone, true);
    });
    opacity.set(withDelay(SHOWN_MS, fade));
    return () => cancelAnimation(opacity);
  }, [start, opacity]);

  if (gone) return null;
  const centred = at.left !== undefined && at.right !== undefined;
  return (
    <View style={[styles.place, at, centred && styles.centred]}>
      <Animated.View style={[styles.label, { backgroundColor: `${bg}CC` }, fading]}>
        <T size={11} color={text2} maxFontSizeMultiplier={1.3}>
          {MAP_CREDIT}
        </T>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  place: { position: 'absolute', pointerEvents: 'none' },
  centred: { alignItems: 'center' },
  label: { borderRadius: 6, overflow: 'hidden', paddingHorizontal: 6, paddingVertical: 3 },
});
