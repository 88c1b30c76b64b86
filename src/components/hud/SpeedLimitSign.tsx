import { StyleSheet, View } from 'react-native';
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

const styles = StyleSheet.create({
  disc: { alignItems: 'center', justifyContent: 'center' },
  number: { fontVariant: ['tabular-nums'], letterSpacing: -0.6 },
});
