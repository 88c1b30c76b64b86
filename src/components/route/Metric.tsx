/*
 * Lays out labelled figures as wrapping tiles in one card. Each pair brings the key of a label,
 * translated here, and a value that is shown as it comes, so callers format numbers and units
 * beforehand.
 */
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { usePalette } from '../../theme/palette';
import { rowPart } from '../../theme/rowPart';
import { ScreenCard } from '../../theme/section';
import { T } from '../../theme/text';

export interface MetricProps {
  label: string;
  value: string;
}

export function Metric({ label, value }: MetricProps) {
  const { text2 } = usePalette();
  return (
    <View style={styles.metric}>
      <T size={12} color={text2}>
        {label}
      </T>
      <T w="semibold" size={17} numberOfLines={1} selectable style={styles.value}>
        {value}
      </T>
    </View>
  );
}

/** Figures side by side, by the keys of their labels. */
export function MetricCard({ metrics }: { metrics: [label: TextKey, value: string][] }) {
  // The label's key is also the React key, so one card can't hold the same label twice.
  const { t } = useT();
  return (
    <ScreenCard style={styles.row}>
      {metrics.map(([label, value]) => (
        <View key={label} style={rowPart}>
          <Metric label={t(label)} value={value} />
        </View>
      ))}
    </ScreenCard>
  );
}

/**
 * Digits of equal width keep a value from shifting sideways as it changes.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  metric: { gap: 4 },
  value: { fontVariant: ['tabular-nums'] },
});
