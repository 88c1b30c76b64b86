/*
 * Lays two secondary, compact buttons in one row, each taking an equal share of the width. An
 * action is spread after the shared props, so a prop it brings wins.
 */
import { StyleSheet, View } from 'react-native';
import { ScreenAction } from '../../theme/buttons';
import type { Labelled } from '../../theme/section';

type PairedAction = Labelled & { onPress(): void };

/** Two quiet buttons side by side. */
export function ActionPair({ left, right }: { left: PairedAction; right: PairedAction }) {
  return (
    <View style={styles.pair}>
      <ScreenAction secondary compact style={styles.half} {...left} />
      <ScreenAction secondary compact style={styles.half} {...right} />
    </View>
  );
}

const styles = StyleSheet.create({
  pair: { flexDirection: 'row', gap: 8 },
  half: { flex: 1 },
});
