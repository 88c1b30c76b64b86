import { createContext, memo, type ReactNode, useContext } from 'react';
import { StyleSheet, View } from 'react-native';
import * as blur from '../platform/blur';
import { device } from '../platform/device';
import { useColorScheme } from '../platform/display';
import { Colors, type Scheme, usePalette } from './palette';

/** Whether this device can blur what lies behind a panel. */
export const ANDROID_BLURS = device.blurs;

const GLASS_INTENSITY = 35;

const BlurScopeContext = createContext(false);

/** Holds a map and the panels over it: only inside are panels of glass. */
export function BlurScope({ children }: { children: ReactNode }) {
  return <BlurScopeContext.Provider value={true}>{children}</BlurScopeContext.Provider>;
}

/** What the panels of the scope blur; fills its parent. */
export function BlurTarget({ children }: { children: ReactNode }) {
  return useContext(BlurScopeContext) ? <blur.BlurTarget>{children}</blur.BlurTarget> : children;
}

/** A layer that shows the scope's target blurred; nothing where that cannot be. */
export function MapBlur({ intensity, scheme }: { intensity: number; scheme?: Scheme }) {
  const current = useColorScheme();
  if (!useBlurs()) return null;
  return <blur.BlurLayer intensity={intensity} tint={(scheme ?? current) === 'dark' ? 'dark' : 'light'} />;
}

/** The frosted background of a floating panel: its first child, with the panel's own corner radius. */
export const GlassFill = memo(function GlassFill({ radius, scheme }: { radius: number; scheme?: Scheme }) {
  const current = usePalette();
  const palette = scheme ? Colors[scheme] : current;
  const fill = useBlurs() ? palette.panel : palette.panelSolid;
  return (
    <View style={[StyleSheet.absoluteFill, styles.glass, { borderRadius: radius }]}>
      <MapBlur intensity={GLASS_INTENSITY} scheme={scheme} />
      <View style={[StyleSheet.absoluteFill, { backgroundColor: fill }]} />
    </View>
  );
});

function useBlurs(): boolean {
  return useContext(BlurScopeContext) && ANDROID_BLURS;
}

const styles = StyleSheet.create({
  // Below everything else in the panel: a browser draws plain drawings under what is placed over them.
  glass: { zIndex: -1, borderCurve: 'continuous', overflow: 'hidden', pointerEvents: 'none' },
});
