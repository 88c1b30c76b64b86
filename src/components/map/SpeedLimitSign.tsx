import { StyleSheet, View } from 'react-native';
import {
  Easing,
  FadeOut,
  ReduceMotion,
  type SharedValue,
  withSequence,
  withTiming,
} from 'react-native-reanimated';
import { Colors, type Scheme, usePalette } from '../../theme/palette';
import { T } from '../../theme/text';

/** The round sign with the limit, in points across. */
export function SpeedLimitSign({
  kph,
  size = 44,
  scheme,
}: {
  kph: number;
  size?: number;
  /** The car's, where it differs from the phone's. */
  scheme?: Scheme;
}) {
  const current = usePalette();
  const { signFill, signRing, signText } = scheme ? Colors[scheme] : current;
  const disc = {
    width: size,
    height: size,
    borderRadius: size / 2,
    borderWidth: Math.round(size * 0.11),
    borderColor: signRing,
    backgroundColor: signFill,
  };
  return (
    <View style={[styles.disc, disc]}>
      <T
        w="bold"
        size={Math.round(size * (kph >= 100 ? 0.34 : 0.41))}
        color={signText}
        maxFontSizeMultiplier={1}
        style={styles.number}
      >
        {kph}
      </T>
    </View>
  );
}

export const RED_FADE_MS = 150;
/** The red behind a speed over the limit. It warns, so it fades whatever motion the user wants. */
export const RED_IN = { animationName: { from: { opacity: 0 } }, animationDuration: RED_FADE_MS } as const;
export const RED_OUT = FadeOut.duration(RED_FADE_MS).reduceMotion(ReduceMotion.Never);

/** A short bump of a scale that rests at 1. */
export function pulse(scale: SharedValue<number>): void {
  scale.value = withSequence(
    withTiming(1.06, { duration: 120, easing: Easing.out(Easing.quad) }),
    withTiming(1, { duration: 200, easing: Easing.inOut(Easing.quad) }),
  );
}

const styles = StyleSheet.create({
  disc: { alignItems: 'center', justifyContent: 'center' },
  number: { fontVariant: ['tabular-nums'], letterSpacing: -0.6 },
});
