/*
 * Holds the measures and building blocks shared by the panels of the car's screen: a panel, two
 * buttons, and a list with its rows. The components keep no state; they take their colours from
 * the palette and report a press through the callback they are given. Buttons and rows are tied to
 * the same least height, so a change of `TOUCH` reaches them all.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import type { IconName } from '../platform/symbolIcon';
import { Icon } from '../theme/icon';
import { usePalette } from '../theme/palette';
import { PressableFeedback } from '../theme/pressable';
import { T } from '../theme/text';
import { Radius } from '../theme/tokens';

/** What a car's screen is made of. It is read at a glance from an arm's length, and touched in a shaking car. */

/** Points between the parts, and between them and the edges. */
export const GAP = 12;
/** The least height of what can be touched. */
export const TOUCH = 64;
export const TextSize = { huge: 48, large: 32, title: 26, text: 24, small: 20 } as const;

/**
 * Without a `color` it takes the palette's ground; a caller passes one to make the whole panel a
 * warning.
 */
export function Panel({ children, color }: { children: ReactNode; color?: string }) {
  const { groupBg, shadow } = usePalette();
  return (
    <View style={[styles.panel, { backgroundColor: color ?? groupBg, boxShadow: shadow }]}>{children}</View>
  );
}

interface CarButtonProps {
  icon: IconName;
  label: string;
  onPress(): void;
  /** Shows the label, too. */
  wide?: boolean;
  /** Lies on a panel, not on the map. */
  onPanel?: boolean;
}

/**
 * The label is always given to screen readers, as the button shows only its icon unless it is
 * `wide`. The wide style comes after the base and replaces the fixed width of 64 with that of the
 * content, while the height stays.
 */
export function CarButton({ icon, label, onPress, wide, onPanel }: CarButtonProps) {
  const { groupBg, surface, shadow, text } = usePalette();
  // On a panel the button stands out by its colour alone; straight on the map it needs a shadow to
  // be told from what lies beneath.
  const ground = onPanel ? { backgroundColor: surface } : { backgroundColor: groupBg, boxShadow: shadow };
  return (
    <PressableFeedback
      role="button"
      aria-label={label}
      onPress={onPress}
      style={[styles.button, wide && styles.wide, ground]}
    >
      <Icon name={icon} size={32} color={text} />
      {wide ? (
        <T w="semibold" size={TextSize.title}>
          {label}
        </T>
      ) : null}
    </PressableFeedback>
  );
}

/** What most drivers answer. */
export function AnswerButton({ label, onPress }: { label: string; onPress(): void }) {
  // Grows into the width that is left in its row, so beside a CarButton it becomes the larger
  // target. The text it draws is its label, so none is set apart.
  const { accent, onAccent } = usePalette();
  return (
    <PressableFeedback
      role="button"
      onPress={onPress}
      style={[styles.button, styles.answer, { backgroundColor: accent }]}
    >
      <T w="semibold" size={TextSize.text} color={onAccent} fit>
        {label}
      </T>
    </PressableFeedback>
  );
}

/** A list that lies over the map until the driver has chosen. */
export function ListPanel({
  head,
  close,
  onClose,
  children,
}: {
  head: ReactNode;
  close: string;
  onClose(): void;
  children: ReactNode;
}) {
  // The head and the close button stand outside the scrolling part, so the way out stays in reach
  // however far the driver scrolls.
  return (
    <Panel>
      <View style={styles.row}>
        <View style={styles.texts}>{head}</View>
        <CarButton icon="close" label={close} onPress={onClose} onPanel />
      </View>
      <ScrollView style={styles.list}>{children}</ScrollView>
    </Panel>
  );
}

export function ListRow({
  icon,
  title,
  detail,
  onPress,
}: {
  icon: IconName;
  title: string;
  detail: string | null;
  onPress(): void;
}) {
  // A null or empty `detail` leaves no gap, and the title stands alone. Screen readers get the
  // title only.
  const { accent, text2 } = usePalette();
  return (
    <PressableFeedback role="button" aria-label={title} look="row" onPress={onPress} style={styles.row}>
      <Icon name={icon} size={32} color={accent} />
      <View style={styles.texts}>
        <T w="medium" size={TextSize.text} numberOfLines={2}>
          {title}
        </T>
        {detail ? (
          <T size={TextSize.small} color={text2} fit>
            {detail}
          </T>
        ) : null}
      </View>
    </PressableFeedback>
  );
}

/**
 * Both `panel` and `list` may shrink, and both must: a long list then gives way and scrolls
 * instead of pushing the panel past the screen. Rows have a least height rather than a fixed one,
 * so a title of two lines with a detail can make them taller than 64.
 */
const styles = StyleSheet.create({
  panel: { padding: 14, gap: 10, borderRadius: Radius.rL, flexShrink: 1 },
  button: {
    alignItems: 'center',
    justifyContent: 'center',
    width: TOUCH,
    height: TOUCH,
    borderRadius: Radius.pill,
  },
  wide: { flexDirection: 'row', gap: 10, width: 'auto', paddingLeft: 18, paddingRight: 24 },
  answer: { flex: 1, paddingHorizontal: 16 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: TOUCH, paddingVertical: 6 },
  texts: { flex: 1 },
  list: { flexShrink: 1 },
});
