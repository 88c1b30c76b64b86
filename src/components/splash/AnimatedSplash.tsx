import { useEffect, useRef, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import Animated, { type CSSAnimationKeyframes } from 'react-native-reanimated';
import { hideSplash, isReduceMotion, splashWordmark } from '../../platform/display';
import { launchSystemScheme } from '../../services/settings/preferences';
import { Colors } from '../../theme/palette';
import { TAGLINE } from '../../theme/tagline';
import { T } from '../../theme/text';

// Points; the canvas lies in the middle of the screen, like the same picture of the launch screen.
const CANVAS = { width: 300, height: 160 };
const PUCK = { diameter: 19, x: 174.36, y: 92 };
const HALO_DIAMETER = 123;
const TAGLINE_TOP = 134;

const PICTURE_WITHIN_MS = 800;
const TAGLINE_MS = 400;
const HOLD_MS = 350;
const FADE_MS = 350;
const STILL_MS = 600;

/** How far each halo reaches beyond the puck, and how clearly it is seen. */
type Halo = [reachPt: number, opacity: number];

/** The halos close in on the puck and settle. Each easing leads to the next frame. */
const FRAMES: {
  atMs: number;
  a: Halo;
  b: Halo;
  easing?: 'linear' | 'ease-in' | 'ease-out' | 'ease-in-out';
}[] = [
  { atMs: 0, a: [50, 0.35], b: [52, 0.06], easing: 'linear' },
  { atMs: 128, a: [50, 0.35], b: [52, 0.06], easing: 'ease-in' },
  { atMs: 736, a: [7, 0], b: [7, 0.22], easing: 'ease-out' },
  { atMs: 864, a: [2, 0], b: [2, 0.26], easing: 'ease-in-out' },
  { atMs: 992, a: [11, 0], b: [11, 0.2], easing: 'ease-in-out' },
  { atMs: 1120, a: [5, 0], b: [5, 0.23], easing: 'ease-in-out' },
  { atMs: 1216, a: [8, 0], b: [8, 0.22], easing: 'ease-in-out' },
  { atMs: 1312, a: [7, 0], b: [7, 0.22] },
];
const FIRST = FRAMES[0];
const LAST = FRAMES[FRAMES.length - 1];

const haloLook = ([reachPt, opacity]: Halo) => ({
  opacity,
  transform: [{ scale: (PUCK.diameter + 2 * reachPt) / HALO_DIAMETER }],
});

const haloFrames = (halo: 'a' | 'b'): CSSAnimationKeyframes =>
  Object.fromEntries(
    FRAMES.map(({ atMs, easing, ...halos }) => [
      `${(100 * atMs) / LAST.atMs}%`,
      { ...haloLook(halos[halo]), ...(easing && { animationTimingFunction: easing }) },
    ]),
  );
const HALO_FRAMES = { a: haloFrames('a'), b: haloFrames('b') };

type Motion = 'waiting' | 'full' | 'reduced';

export interface AnimatedSplashProps {
  /** The launch screen before it has been asked to go. */
  onNativeHidden(): void;
  onDone(): void;
}

/**
 * Goes on where the system's launch screen ends, and fades out over the app, which is at work below all the time. The
 * animations are the platform's own, so that they stay smooth while the app builds its map.
 */
export function AnimatedSplash({ onNativeHidden, onDone }: AnimatedSplashProps) {
  const [ready, setReady] = useState(false);
  const [motion, setMotion] = useState<Motion>('waiting');
  const [leaving, setLeaving] = useState(false);
  const told = useRef({ onNativeHidden, onDone });
  told.current = { onNativeHidden, onDone };

  useEffect(() => {
    const timer = setTimeout(() => setReady(true), PICTURE_WITHIN_MS);
    return () => clearTimeout(timer);
  }, []);

  useEffect(() => {
    if (!ready) return;
    const onHidden = () => told.current.onNativeHidden();
    hideSplash().then(onHidden, onHidden);
    isReduceMotion().then(
      reduced => setMotion(reduced ? 'reduced' : 'full'),
      () => setMotion('full'),
    );
  }, [ready]);

  useEffect(() => {
    if (motion === 'waiting') return;
    const settledMs = (motion === 'reduced' ? STILL_MS : LAST.atMs) + HOLD_MS;
    const timers = [
      setTimeout(() => setLeaving(true), settledMs),
      setTimeout(() => told.current.onDone(), settledMs + FADE_MS),
    ];
    return () => timers.forEach(clearTimeout);
  }, [motion]);

  const { bg, accent, text2 } = Colors[launchSystemScheme];
  const end = () => setReady(true);
  // Not before its time: a layer that may become translucent is mixed with the map below at every frame.
  const fadeOut = leaving && {
    animationName: { to: { opacity: 0 } },
    animationDuration: FADE_MS,
    animationTimingFunction: 'ease-in-out' as const,
    animationFillMode: 'forwards' as const,
  };
  const fadeIn = motion !== 'waiting' && {
    animationName: { to: { opacity: 1 } },
    animationDuration: TAGLINE_MS,
    animationTimingFunction: 'ease-out' as const,
    animationFillMode: 'forwards' as const,
  };
  return (
    <Animated.View style={[styles.overlay, { backgroundColor: bg }, fadeOut]} aria-hidden>
      <View style={CANVAS}>
        <SplashHalo halo="a" color={accent} motion={motion} />
        <SplashHalo halo="b" color={accent} motion={motion} />
        <View style={[disc(PUCK.diameter), { backgroundColor: accent }]} />
        <Image
          source={{ uri: splashWordmark[launchSystemScheme] }}
          style={[styles.wordmark, CANVAS]}
          onLoad={end}
          onError={end}
        />
        <Animated.View style={[styles.tagline, fadeIn]}>
          <T size={16} color={text2}>
            {TAGLINE}
          </T>
        </Animated.View>
      </View>
    </Animated.View>
  );
}

function SplashHalo({ halo, color, motion }: { halo: 'a' | 'b'; color: string; motion: Motion }) {
  const look = haloLook((motion === 'reduced' ? LAST : FIRST)[halo]);
  const closeIn = motion === 'full' && {
    animationName: HALO_FRAMES[halo],
    animationDuration: LAST.atMs,
    animationFillMode: 'forwards' as const,
  };
  return <Animated.View style={[disc(HALO_DIAMETER), { backgroundColor: color }, look, closeIn]} />;
}

/** Around the puck's centre. */
function disc(diameter: number) {
  return {
    position: 'absolute' as const,
    left: PUCK.x - diameter / 2,
    top: PUCK.y - diameter / 2,
    width: diameter,
    height: diameter,
    borderRadius: diameter / 2,
  };
}

const styles = StyleSheet.create({
  overlay: {
    position: 'absolute',
    inset: 0,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  wordmark: { position: 'absolute' },
  tagline: { position: 'absolute', top: TAGLINE_TOP, left: 0, right: 0, alignItems: 'center', opacity: 0 },
});
