import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { PlaceCategory } from '../../nav/search/searchFormat';
import type { IconName } from '../../platform/symbolIcon';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { CATEGORY_COLOR, CATEGORY_ICON } from '../places/placeTexts';

const CIRCLE = 36;

export interface RowContentProps {
  lead?: ReactNode;
  title: string;
  detail?: string;
  /** Below the line on it. */
  below?: ReactNode;
  /** Stands at the end of the row. */
  children?: ReactNode;
}

/** What the rows of places and stops hold: a sign, a name and a line on it. */
export function RowContent({ lead, title, detail, below, children }: RowContentProps) {
  const { text2 } = usePalette();
  return (
    <>
      {lead}
      <View style={styles.lines}>
        <T w="medium" numberOfLines={2}>
          {title}
        </T>
        {detail ? (
          <T size={13} color={text2}>
            {detail}
          </T>
        ) : null}
        {below}
      </View>
      {children}
    </>
  );
}

/** A row's sign: an icon, or the number of a stop. */
export function RowSign({ sign }: { sign: IconName | number }) {
  const { accent, accentA } = usePalette();
  return (
    <View style={[styles.circle, { backgroundColor: accentA }]}>
      {typeof sign === 'number' ? (
        <T w="semibold" size={14} color={accent}>
          {sign}
        </T>
      ) : (
        <Icon name={sign} size={20} color={accent} />
      )}
    </View>
  );
}

interface CategorySignProps {
  category: PlaceCategory;
  size?: number;
  square?: boolean;
}

export function CategorySign({ category, size = CIRCLE, square }: CategorySignProps) {
  const backgroundColor = CATEGORY_COLOR[category];
  const shape = { width: size, height: size, borderRadius: square ? Radius.r : size / 2 };
  return (
    <View style={[styles.circle, shape, { backgroundColor }]}>
      <Icon name={CATEGORY_ICON[category]} size={size * 0.55} color="#FFFFFF" />
    </View>
  );
}

export const rowStyle = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 56, paddingVertical: 10 },
}).row;

const styles = StyleSheet.create({
  lines: { flex: 1, gap: 2 },
  circle: {
    width: CIRCLE,
    height: CIRCLE,
    borderRadius: CIRCLE / 2,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
