import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { usePalette } from '../../theme/palette';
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
      <T w="semibold" size={17} selectable style={styles.value}>
        {value}
      </T>
    </View>
  );
}

/** Figures side by side, by the keys of their labels. */
export function MetricCard({ metrics }: { metrics: [label: TextKey, value: string][] }) {
  const { t } = useT();
  return (
    <ScreenCard style={styles.row}>
      {metrics.map(([label, value]) => (
        <Metric key={label} label={t(label)} value={value} />
      ))}
    </ScreenCard>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: 8 },
  metric: { flex: 1, gap: 4 },
  value: { fontVariant: ['tabular-nums'] },
});
