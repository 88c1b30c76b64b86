import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { usePalette } from '../../theme/palette';
import { RED_FADE_MS, RED_IN, RED_OUT, SpeedLimitSign } from '../map/SpeedLimitSign';
import { useArriving } from '../overlay/Appear';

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
