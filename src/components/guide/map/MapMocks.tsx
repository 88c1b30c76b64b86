import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { GlassFill } from '../../../theme/blur';
import { Radius } from '../../../theme/measures';
import { type Tone, usePalette } from '../../../theme/palette';
import { T } from '../../../theme/text';

/** Pictures of what the home screen shows over its map. Nothing here can be tapped. */

/** Metres; a position less sure than this may be on another road. */
const ROUGH_M = 25;
/** Points from the map's upper edge to what stands below the pill. */
export const BELOW_PILL = 74;

export interface StatusPillMockProps {
  color: Tone;
  label: string;
  /** Where the position comes from. */
  source: string;
  accuracyM: number;
  trusted: boolean;
}

export function StatusPillMock({ color, label, source, accuracyM, trusted }: StatusPillMockProps) {
  const { shadow, text, text2, warn } = usePalette();
  const [origin, accuracy] = [`${source} · `, `±${Math.round(accuracyM)}\u00a0m`];
  const isRough = accuracyM > ROUGH_M && !trusted;
  return (
    <View style={[styles.pill, { boxShadow: shadow }]}>
      <GlassFill radius={Radius.pill} />
      <View style={[styles.halo, { backgroundColor: color.a }]}>
        <View style={[styles.dot, { backgroundColor: color.c }]} />
      </View>
      <View style={styles.texts}>
        <T w="semibold" fit>
          {label}
        </T>
        <T size={12} color={text2} fit>
          {origin}
          <Text style={{ color: isRough ? warn.c : text }}>{accuracy}</Text>
        </T>
      </View>
    </View>
  );
}

export interface MapChipProps {
  text: string;
  /** Looks like a button. */
  button?: boolean;
  /** Its place on the map. */
  style?: StyleProp<ViewStyle>;
}

export function MapChip({ text, button = false, style }: MapChipProps) {
  const palette = usePalette();
  return (
    <View style={[styles.chip, { backgroundColor: palette.panelSolid }, style]}>
      <T
        w={button ? 'semibold' : 'medium'}
        size={12}
        color={button ? palette.text : palette.text2}
        style={styles.chipText}
      >
        {text}
      </T>
    </View>
  );
}

const centred = { alignItems: 'center', justifyContent: 'center' } as const;

const styles = StyleSheet.create({
  pill: {
    position: 'absolute',
    top: 10,
    left: 10,
    right: 10,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    minHeight: 56,
    paddingVertical: 6,
    paddingLeft: 14,
    paddingRight: 16,
    borderRadius: Radius.pill,
    pointerEvents: 'none',
  },
  halo: { ...centred, width: 22, height: 22, borderRadius: 11 },
  dot: { width: 12, height: 12, borderRadius: 6 },
  texts: { flex: 1, gap: 1 },
  chip: {
    position: 'absolute',
    justifyContent: 'center',
    minHeight: 30,
    maxWidth: '94%',
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: 15,
    pointerEvents: 'none',
  },
  chipText: { lineHeight: 16 },
});
