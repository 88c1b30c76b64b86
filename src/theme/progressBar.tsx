/*
 * Draws a horizontal bar whose filled part is a percentage of its track, and reports the same
 * share, rounded, to assistive technology.
 */
import { StyleSheet, View } from 'react-native';
import { usePalette } from './palette';
import { Radius } from './tokens';

/** How much of something is done. A total of 0 is not known yet. */
export function ProgressBar({ done, total }: { done: number; total: number }) {
  const { accent, secBg } = usePalette();
  // Avoids dividing by zero and caps an overshoot at 100; 3 of 8 gives 37.5.
  const percent = total > 0 ? Math.min(100, (100 * done) / total) : 0;
  return (
    <View
      role="progressbar"
      aria-valuenow={Math.round(percent)}
      style={[styles.track, { backgroundColor: secBg }]}
    >
      <View style={[styles.bar, { width: `${percent}%`, backgroundColor: accent }]} />
    </View>
  );
}

const styles = StyleSheet.create({
  track: { height: 6, borderRadius: Radius.pill, overflow: 'hidden' },
  bar: { height: '100%', borderRadius: Radius.pill },
});
