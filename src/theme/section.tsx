/*
 * Builds the grouped look of a screen: captions, rounded cards, label and value rows, notes and
 * status dots. ScreenSection has its children split by sectionRows and, unless it is plain, passes
 * each row its place through RowSlotContext, by which rowOverlay can shape a pressed look.
 * Sections and cards also set OnCardContext, which tells whatever is nested in them, at any depth,
 * that it stands on a card. Colours come from the palette at drawing time, so the style sheet
 * holds only measures.
 */
import { createContext, memo, type ReactNode, useContext, useMemo } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useT } from '../i18n/provider';
import type { TextKey } from '../i18n/strings';
import { pixelRatio } from '../platform/display';
import { usePalette } from './palette';
import { type RowSlot, RowSlotContext, sectionRows } from './rowSlot';
import { T } from './text';
import { Radius } from './tokens';

/**
 * Serves both as the group's side padding and as the padding in the slots. A pressed look reaches
 * out by the slot's value, left and right -16, and so ends exactly at the card's edge; two
 * different values would leave a gap or stick out.
 */
const PADDING = 16;

/** Some things look different on a card: its notes begin where its other texts do, not where captions do. */
const OnCardContext = createContext(false);

export const useOnCard = (): boolean => useContext(OnCardContext);

/** A label given as such, or by the key of its text. */
export interface Labelled {
  label?: string;
  labelKey?: TextKey;
}

export function useLabel({ label, labelKey }: Labelled): string {
  const { t } = useT();
  // An empty label still wins over the key, since only null and undefined are passed over. With
  // neither, the text is empty.
  return label ?? (labelKey ? t(labelKey) : '');
}

export function SectionLabel({ children }: { children: ReactNode }) {
  const { text2 } = usePalette();
  return (
    <T w="medium" size={12} color={text2} style={styles.caption}>
      {children}
    </T>
  );
}

export interface ScreenSectionProps {
  title?: string;
  /** One padded box instead of rows between hairlines. */
  plain?: boolean;
  children?: ReactNode;
}

/** A group of rows, or of anything else when `plain`, under a caption. */
export function ScreenSection({ title, plain = false, children }: ScreenSectionProps) {
  const { groupBg } = usePalette();
  // Left-out children are gone before places are given: of two rows and a false, the second row is
  // last and gets the round bottom corners. A fragment counts as one row, whatever it holds. A
  // plain section loses stray text here too.
  const rows = sectionRows(children, { radius: Radius.rL, padding: PADDING });
  return (
    <View style={styles.section}>
      {title ? <SectionLabel>{title}</SectionLabel> : null}
      <View style={[styles.group, { backgroundColor: groupBg }, plain && styles.plain]}>
        <OnCardContext value={true}>
          {rows.map(({ row, slot }) =>
            plain ? (
              row
            ) : (
              <PlacedRow key={row.key} {...slot}>
                {row}
              </PlacedRow>
            ),
          )}
        </OnCardContext>
      </View>
    </View>
  );
}

/** A row that hasn't changed is drawn again only when its place has. */
function PlacedRow({ first, last, radius, padding, children }: RowSlot & { children: ReactNode }) {
  // The slots arrive as new objects at each drawing of the section. Rebuilding this one only when
  // one of its four values changes keeps the context value the same, so its readers aren't drawn
  // again for nothing.
  const slot = useMemo(() => ({ first, last, radius, padding }), [first, last, radius, padding]);
  // The hairline belongs to the row below it, so three rows have two lines and none lies at the
  // card's edge.
  return (
    <RowSlotContext value={slot}>
      {!first && <Separator />}
      {children}
    </RowSlotContext>
  );
}

const Separator = memo(function Separator() {
  const { line } = usePalette();
  return <View style={{ height: 1 / pixelRatio(), backgroundColor: line }} />;
});

export function ScreenCard({ children, style }: { children?: ReactNode; style?: StyleProp<ViewStyle> }) {
  // The caller's style comes last and can override colour and padding. No slot is set here: a
  // reader of RowSlotContext gets null unless the card itself stands in a section's row.
  const { groupBg } = usePalette();
  return (
    <View style={[styles.card, { backgroundColor: groupBg }, style]}>
      <OnCardContext value={true}>{children}</OnCardContext>
    </View>
  );
}

export interface ScreenRowProps extends Labelled {
  value: ReactNode;
  valueColor?: string;
}

/** A label and its value, which moves below the label when both don't fit side by side. */
export function ScreenRow({ value, valueColor, ...labelled }: ScreenRowProps) {
  const { text2 } = usePalette();
  // When the value wraps, its automatic left margin keeps it at the right edge; space-between
  // alone would put a lone item at the left.
  return (
    <View style={styles.row}>
      <T size={14} color={text2} style={styles.rowLabel}>
        {useLabel(labelled)}
      </T>
      <T w="medium" size={14} color={valueColor} selectable style={styles.rowValue}>
        {value}
      </T>
    </View>
  );
}

/**
 * The memo pays off for plain strings. Elements as children are usually new at each drawing of the
 * parent and get past it.
 */
export const ScreenNote = memo(function ScreenNote({
  children,
  color,
}: {
  children: ReactNode;
  color?: string;
}) {
  const { text2 } = usePalette();
  const onCard = useOnCard();
  return (
    <T size={13} color={color ?? text2} style={[styles.note, !onCard && styles.caption]}>
      {children}
    </T>
  );
});

export function StatusDot({ color, size = 10 }: { color: string; size?: number }) {
  return <View style={{ width: size, height: size, borderRadius: size / 2, backgroundColor: color }} />;
}

/**
 * The group's radius must stay the one ScreenSection hands to sectionRows, or pressed corners
 * won't match the card's.
 */
const styles = StyleSheet.create({
  caption: { paddingHorizontal: 4 },
  section: { gap: 8 },
  group: { borderRadius: Radius.rL, borderCurve: 'continuous', paddingHorizontal: PADDING },
  plain: { paddingVertical: PADDING, gap: 12 },
  card: { borderRadius: Radius.rL, borderCurve: 'continuous', padding: PADDING, gap: 8 },
  row: {
    minHeight: 46,
    paddingVertical: 8,
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    alignContent: 'center',
    justifyContent: 'space-between',
    columnGap: 12,
    rowGap: 2,
  },
  rowLabel: { flexShrink: 1 },
  rowValue: { flexShrink: 1, marginLeft: 'auto', textAlign: 'right', fontVariant: ['tabular-nums'] },
  note: { lineHeight: 19 },
});
