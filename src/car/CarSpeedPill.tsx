/*
 * Draws the car's speed, with the limit beside it when one is known, as a small pill placed over
 * the map by its caller. It reads the shared speed alerts itself and takes no touches, so gestures
 * reach the map beneath.
 */
import { StyleSheet, View } from 'react-native';
import { SpeedLimitSign } from '../components/hud/SpeedLimitSign';
import { useSpeedAlerts } from '../providers/useSpeedAlerts';
import { speedBesideCard } from '../services/speed/cameraWords';
import { GlassFill } from '../theme/glass';
import { Colors } from '../theme/palette';
import { T } from '../theme/text';

/**
 * Half the pill's height, which gives round ends: 30 points of content plus a padding of 4 above
 * and below make 38.
 */
const RADIUS = 19;

export interface CarSpeedPillProps {
  /** Points from the edges of the car's screen. */
  at: { left: number; bottom: number } | { right: number; top: number };
  dark: boolean;
  /** The car shows a camera's limit itself. */
  cameraSign: boolean;
}

/** The speed and its limit over the car's map. */
export function CarSpeedPill({ at, dark, cameraSign }: CarSpeedPillProps) {
  const { speed, camera } = useSpeedAlerts();
  // Where the car draws a camera's limit on its own card, the pill takes its values from
  // `speedBesideCard`, which weighs the speed against that camera.
  const { speedKph, limitKph, over } = cameraSign ? speedBesideCard(speed, camera) : speed;
  if (speedKph === undefined) return null;
  const scheme = dark ? 'dark' : 'light';
  // The colours follow the `dark` that the car reports, not the palette hook that the panels use.
  const { shadow, bad, signFill, text } = Colors[scheme];
  return (
    <View style={[styles.pill, at, { boxShadow: shadow }]}>
      {over ? (
        <View style={[StyleSheet.absoluteFill, { borderRadius: RADIUS, backgroundColor: bad.c }]} />
      ) : (
        <GlassFill radius={RADIUS} scheme={scheme} />
      )}
      {limitKph === undefined ? null : (
        <View style={over && [styles.ring, { borderColor: signFill }]}>
          <SpeedLimitSign kph={limitKph} size={30} scheme={scheme} />
        </View>
      )}
      <View style={styles.speed}>
        <T
          w={over ? 'medium' : 'light'}
          size={19}
          color={over ? bad.fg : text}
          maxFontSizeMultiplier={1}
          style={styles.number}
        >
          {speedKph}
        </T>
      </View>
    </View>
  );
}

/**
 * The ring's border of 2 is taken back by its margin of -2, so the pill does not grow when the car
 * becomes too fast.
 */
const styles = StyleSheet.create({
  pill: {
    position: 'absolute',
    flexDirection: 'row',
    alignItems: 'center',
    padding: 4,
    borderRadius: RADIUS,
    pointerEvents: 'none',
  },
  ring: { margin: -2, borderRadius: 17, borderWidth: 2 },
  speed: { minWidth: 40, minHeight: 30, alignItems: 'center', justifyContent: 'center' },
  number: { fontVariant: ['tabular-nums'] },
});
