import { useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { MovingView } from '../../../platform/movingView';
import { usePalette } from '../../../theme/palette';
import { EVEN_LINES, T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import { ManualChip } from '../../hud/PlacingCards';
import { Appear } from '../../overlay/Appear';

/** What stands over a lesson's map apart from the real screen's cards. */

export interface MapTagProps {
  children: string;
  /** Its place on the map. */
  style: StyleProp<ViewStyle>;
}

/** Names something on the map. */
export function MapTag({ children, style }: MapTagProps) {
  const { text, bg } = usePalette();
  return (
    <View style={[styles.tag, { backgroundColor: text }, style]}>
      <T w="medium" size={12} color={bg} fit>
        {children}
      </T>
    </View>
  );
}

/** Says what to do, so many points below the map's upper edge. */
export function MapHint({ children, top }: { children: string; top: number }) {
  const { text, bg } = usePalette();
  return (
    <MovingView wayPt={0} glides={false} style={[styles.hintRow, { top }]}>
      <View style={[styles.hint, { backgroundColor: text }]}>
        <T w="medium" size={13} color={bg} style={styles.centred}>
          {children}
        </T>
      </View>
    </MovingView>
  );
}

/** The chip of a position that was set just now. */
export function PlacedChip({ onForget }: { onForget(): void }) {
  const [manual] = useState(() => ({ placedAt: Date.now(), confirmedAt: Date.now(), asking: false }));
  return (
    <Appear from="top" style={overMap.topLeft}>
      <ManualChip manual={manual} onForget={onForget} />
    </Appear>
  );
}

const MARGIN = 10;

/** Where cards and chips stand on a lesson's map. */
export const overMap = StyleSheet.create({
  top: { position: 'absolute', top: MARGIN, left: MARGIN, right: MARGIN },
  topLeft: { position: 'absolute', top: MARGIN, left: MARGIN, maxWidth: '94%' },
  bottom: { position: 'absolute', bottom: MARGIN, left: MARGIN, right: MARGIN },
});

const styles = StyleSheet.create({
  tag: {
    position: 'absolute',
    paddingHorizontal: 8,
    paddingVertical: 4,
    borderRadius: 8,
    pointerEvents: 'none',
  },
  hintRow: { position: 'absolute', left: MARGIN, right: MARGIN, alignItems: 'center', pointerEvents: 'none' },
  hint: { paddingHorizontal: 14, paddingVertical: 8, borderRadius: Radius.pill },
  centred: { textAlign: 'center', ...EVEN_LINES },
});
