/*
 * Draws two kinds of setting rows, one that steps through options and one with a switch. Neither
 * keeps the value itself: a press only reports the new one, and the row shows it once the parent
 * passes it back in.
 */
import { StyleSheet, Switch, View } from 'react-native';
import { useT } from '../i18n/provider';
import type { TextKey } from '../i18n/strings';
import { usePalette } from './palette';
import { PressableFeedback } from './pressable';
import { T } from './text';

export interface CycleRowProps<Value extends string | number> {
  labelKey: TextKey;
  value: Value;
  /** In the order of the presses; the first follows the last, and any value that isn't among them. */
  options: readonly Value[];
  format(value: Value): string;
  /**
   * NoInfer keeps the handler out of the inference of Value, which the other props settle.
   */
  onChange(next: NoInfer<Value>): void;
}

/** Steps through a few options, one a press. */
export function CycleRow<Value extends string | number>({
  labelKey,
  value,
  options,
  format,
  onChange,
}: CycleRowProps<Value>) {
  const { text2, accent } = usePalette();
  const { t } = useT();
  // With options 2, 5 and 10, the value 10 has index 2, and 3 % 3 leads back to 2. An unknown 7
  // has index -1, which becomes 0. The options must not be empty.
  const shown = `${format(value)} ›`;
  return (
    <PressableFeedback
      look="row"
      role="button"
      onPress={() => onChange(options[(options.indexOf(value) + 1) % options.length])}
      style={styles.row}
    >
      <T size={14} color={text2} style={styles.label}>
        {t(labelKey)}
      </T>
      <T w="semibold" size={14} color={accent}>
        {shown}
      </T>
    </PressableFeedback>
  );
}

export interface SwitchRowProps {
  label: string;
  value: boolean;
  onValueChange(on: boolean): void;
}

export function SwitchRow({ label, value, onValueChange }: SwitchRowProps) {
  const { accent, surface, onAccent, text2 } = usePalette();
  // The text beside the switch isn't tied to it, so the switch carries the label itself.
  return (
    <View style={styles.row}>
      <T size={14} style={styles.label}>
        {label}
      </T>
      <Switch
        aria-label={label}
        value={value}
        onValueChange={onValueChange}
        trackColor={{ true: accent, false: surface }}
        thumbColor={value ? onAccent : text2}
        activeThumbColor={onAccent}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  row: { minHeight: 36, flexDirection: 'row', alignItems: 'center', gap: 12 },
  label: { flex: 1 },
});
