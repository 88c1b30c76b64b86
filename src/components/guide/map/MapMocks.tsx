/*
 * Draws the status pill and the chips that lessons lay over their maps. The pill takes a
 * `StatusLook` and translates its keys, while the chip for the last trusted position builds its
 * text with the same helper as the HUD and hands it to `MapChip`. They keep no state of their own,
 * so what they show follows from their props, the language and the palette.
 */
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { useT } from '../../../i18n/provider';
import type { TextKey } from '../../../i18n/strings';
import { GlassFill } from '../../../theme/glass';
import { type ToneName, usePalette } from '../../../theme/palette';
import { T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import { sinceTrustedText } from '../../hud/trustTexts';

/** Pictures of what the home screen shows over its map. Nothing here can be tapped. */

/** Metres; a position less sure than this may be on another road. */
const ROUGH_M = 25;

/** What the pill says of a position. */
export interface StatusLook {
  /**
   * Names a palette tone, whose `a` shade fills the halo and `c` the dot.
   */
  color: ToneName;
  label: TextKey;
  /** Where the position comes from. */
  source: TextKey;
  accuracyM: number;
}

export function StatusPillMock({
  color,
  label,
  source,
  accuracyM,
  trusted,
}: StatusLook & { trusted: boolean }) {
  const { t } = useT();
  const palette = usePalette();
  const { shadow, text, text2, warn } = palette;
  const tone = palette[color];
  // Kept as two strings so that the accuracy can have its own colour. It is rounded to whole
  // metres, 12.4 giving ±12, and the no-break space keeps the unit beside its number.
  const [origin, accuracy] = [`${t(source)} · `, `±${Math.round(accuracyM)}\u00a0m`];
  // An untrusted position at 40 m gets the warning colour; one at exactly 25 m does not, nor does
  // a trusted one however rough.
  const isRough = accuracyM > ROUGH_M && !trusted;
  return (
    <View style={[styles.pill, { boxShadow: shadow }]}>
      <GlassFill radius={Radius.pill} />
      <View style={[styles.halo, { backgroundColor: tone.a }]}>
        <View style={[styles.dot, { backgroundColor: tone.c }]} />
      </View>
      <View style={styles.texts}>
        <T w="semibold" fit>
          {t(label)}
        </T>
        <T size={12} color={text2} fit>
          {origin}
          <Text style={{ color: isRough ? warn.c : text }}>{accuracy}</Text>
        </T>
      </View>
    </View>
  );
}

/** Below the pill: since when GPS can't be trusted. */
export function SinceTrustedMock({ minutes, backM }: { minutes: number; backM?: number }) {
  const { t, language } = useT();
  // The helper takes an age in milliseconds, so 4 minutes become 240,000.
  const text = sinceTrustedText({ ageMs: minutes * 60_000, backM }, t, language);
  return <MapChip text={text} style={styles.belowPill} />;
}

export interface MapChipProps {
  text: string;
  /** Looks like a button. */
  button?: boolean;
  /** Its place on the map. */
  style?: StyleProp<ViewStyle>;
}

/**
 * The chip is positioned absolutely but sets no edges itself, so the caller's `style` has to place
 * it; coming last, it can also override the chip's own look. `button` changes only the weight and
 * colour of the text.
 */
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

/**
 * `belowPill` depends on the pill's size: 10 from the top plus a least height of 56 ends at 66,
 * which leaves 8 points before the chip at 74. Change them together.
 */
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
  belowPill: { left: 10, top: 74 },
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
