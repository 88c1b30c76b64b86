import { Children, type ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { FitGroup } from '../platform/controls';
import type { IconName } from '../platform/symbolIcon';
import { Icon } from './icon';
import { usePalette } from './palette';
import { PressableFeedback } from './pressable';
import { rowPart } from './rowPart';
import { type Labelled, useLabel } from './section';
import { T } from './text';
import { Radius } from './tokens';

export interface IconOnlyProps {
  icon: IconName;
  /** What the button does, for screen readers. */
  label: string;
  onPress(): void;
}

/** The round button of page headers. */
export function RoundButton({ icon, label, onPress }: IconOnlyProps) {
  const { surface, text } = usePalette();
  return (
    <PressableFeedback
      role="button"
      aria-label={label}
      hitSlop={6}
      onPress={onPress}
      style={[styles.round, { width: 38, backgroundColor: surface }]}
    >
      <Icon name={icon} size={16} color={text} />
    </PressableFeedback>
  );
}

/** The round button of list rows. */
export function IconButton({
  icon,
  label,
  danger,
  filled,
  onPress,
}: IconOnlyProps & { danger?: boolean; filled?: boolean }) {
  const { accent, accentA, onAccent, bad } = usePalette();
  const [background, color] = filled ? [accent, onAccent] : danger ? [bad.a, bad.c] : [accentA, accent];
  return (
    <PressableFeedback
      role="button"
      aria-label={label}
      hitSlop={4}
      onPress={onPress}
      style={[styles.round, { width: 36, backgroundColor: background }]}
    >
      <Icon name={icon} size={18} color={color} />
    </PressableFeedback>
  );
}

export interface ScreenActionProps extends Labelled {
  icon?: IconName;
  onPress(): void;
  disabled?: boolean;
  /** Quiet colours, for what isn't the page's main action. */
  secondary?: boolean;
  compact?: boolean;
  /** Sizes and places the button; its colours are its own. */
  style?: StyleProp<ViewStyle>;
}

export function ScreenAction({
  icon,
  onPress,
  disabled,
  secondary,
  compact,
  style,
  ...labelled
}: ScreenActionProps) {
  const { accent, onAccent, secBg, text } = usePalette();
  const [background, color] = secondary ? [secBg, text] : [accent, onAccent];
  return (
    <PressableFeedback
      role="button"
      aria-disabled={disabled}
      disabled={disabled}
      onPress={onPress}
      style={[
        styles.action,
        compact && styles.compact,
        style,
        { backgroundColor: background },
        disabled && styles.disabled,
      ]}
    >
      {icon ? <Icon name={icon} size={18} color={color} /> : null}
      <T w="semibold" size={compact ? 14 : 15} color={color} fit>
        {useLabel(labelled)}
      </T>
    </PressableFeedback>
  );
}

/** Buttons side by side, or below one another where their words are too long for that. */
export function ActionRow({ children }: { children: ReactNode }) {
  return (
    <View style={styles.actions}>
      {Children.map(children, action => (
        <View style={rowPart}>{action}</View>
      ))}
    </View>
  );
}

export function ScreenLink({ label, onPress }: { label: string; onPress(): void }) {
  const { accent } = usePalette();
  return (
    <PressableFeedback role="button" onPress={onPress} style={styles.link}>
      <T w="semibold" size={14} color={accent} fit>
        {label}
      </T>
    </PressableFeedback>
  );
}

export interface SegmentedProps<Value extends string> {
  value: Value;
  /** What is chosen, for screen readers: "System" may be said of several things. */
  label?: string;
  options: readonly { value: Value; label: string }[];
  /** Also called for the segment that is already chosen. */
  onChange(value: Value): void;
}

/** A choice of a few, side by side. */
export function Segmented<Value extends string>({ value, label, options, onChange }: SegmentedProps<Value>) {
  const { surface, accent, onAccent, text } = usePalette();
  return (
    <View role="group" aria-label={label} style={[styles.track, { backgroundColor: surface }]}>
      <FitGroup>
        {options.map(option => {
          const selected = option.value === value;
          // Phones tell the choice by "selected", browsers by "pressed".
          const state = { 'aria-selected': selected, 'aria-pressed': selected };
          return (
            <PressableFeedback
              key={option.value}
              role="button"
              {...state}
              onPress={() => onChange(option.value)}
              style={[styles.segment, rowPart, selected && { backgroundColor: accent }]}
            >
              <T w="semibold" size={14} color={selected ? onAccent : text} fit>
                {option.label}
              </T>
            </PressableFeedback>
          );
        })}
      </FitGroup>
    </View>
  );
}

const centred = { alignItems: 'center', justifyContent: 'center' } as const;

const styles = StyleSheet.create({
  round: { ...centred, aspectRatio: 1, borderRadius: Radius.pill },
  action: {
    ...centred,
    flexDirection: 'row',
    gap: 8,
    minHeight: 52,
    paddingHorizontal: 20,
    borderRadius: Radius.pill,
  },
  compact: { minHeight: 40, paddingHorizontal: 16 },
  disabled: { opacity: 0.4 },
  link: { alignSelf: 'center', maxWidth: '100%', paddingVertical: 4, paddingHorizontal: 8 },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  // Round at the ends of one line, and still a box around two.
  track: { flexDirection: 'row', flexWrap: 'wrap', gap: 4, padding: 4, borderRadius: Radius.rL },
  segment: { ...centred, height: 40, paddingHorizontal: 4, borderRadius: Radius.pill },
});
