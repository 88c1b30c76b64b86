import { BlurView } from 'expo-blur';
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** What may be blurred. In the browser a blur layer takes in all that lies behind it, so this only holds it. */
export function BlurTarget({ children }: { children: ReactNode }) {
  return <View style={StyleSheet.absoluteFill}>{children}</View>;
}

/** Fills its parent with a blurred picture of what lies behind. */
export function BlurLayer({ intensity, tint }: { intensity: number; tint: 'light' | 'dark' }) {
  return <BlurView intensity={intensity} tint={tint} style={styles.layer} />;
}

const styles = StyleSheet.create({
  // Chromium draws the blur past a parent's round corners when a second rounded parent clips it.
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'none', borderRadius: 'inherit' as unknown as number },
});
