import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated, { FadeOut, ReduceMotion } from 'react-native-reanimated';
import { usePalette } from '../../theme/palette';
import { useArriving } from '../overlay/Appear';
import { SpeedLimitSign } from './SpeedLimitSign';

const RED_FADE_MS = 150;
/** The red behind a speed over the limit. It warns, so it fades whatever motion the user wants. */
const RED_IN = { animationName: { from: { opacity: 0 } }, animationDuration: RED_FADE_MS } as const;
const RED_OUT = FadeOut.duration(RED_FADE_MS).reduceMotion(ReduceMotion.Never);

/** Makes a panel of this corner radius red, below all that is read on it. */
export function RedFill({ radius }: { radius: number }) {
  const { bad } = usePalette();
  return (
    <Animated.View
      exiting={RED_OUT}
      style={[
        styles.fill,
        { borderRadius: radius, backgroundColor: bad.c },
        useArriving(RED_FADE_MS) && RED_IN,
      ]}
    />
  );
}

/** The limit; on a red panel with a light rim around its red ring. */
export const PanelSign = memo(function PanelSign({ kph, onRed }: { kph: number; onRed: boolean }) {
  const { signFill } = usePalette();
  return (
    <View style={onRed && [styles.rim, { borderColor: signFill }]}>
      <SpeedLimitSign kph={kph} />
    </View>
  );
});

const styles = StyleSheet.create({
  // Like the glass, and after it.
  fill: { ...StyleSheet.absoluteFill, zIndex: -1 },
  rim: { margin: -2, borderWidth: 2, borderRadius: 24 },
});
