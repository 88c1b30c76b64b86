import { createContext, type ReactNode, use, useMemo } from 'react';
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useT } from '../../i18n/provider';
import type { IconName } from '../../platform/symbolIcon';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { type Tone, usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';

/** What every card, chip and button over the map is made of. */

export type CardTone = Pick<Tone, 'a' | 'c'>;

/** The colours of cards that tell of no trouble. */
export function useAccentTone(): CardTone {
  const { accentA, accent } = usePalette();
  return useMemo(() => ({ a: accentA, c: accent }), [accentA, accent]);
}

/** The look of a floating panel; its first child is a `GlassFill` of the panel's radius. */
export function usePanelStyle(): StyleProp<ViewStyle> {
  const { shadow } = usePalette();
  return useMemo(() => [hud.panel, { boxShadow: shadow }], [shadow]);
}

/** The height that one card may take, in points; null where each is as high as it needs to be. */
export const CardRoom = createContext<number | null>(null);

export interface HudCardProps {
  icon: IconName;
  tone: CardTone;
  title?: string;
  /** Text below the title, as `CardLine`s. */
  lines?: ReactNode;
  onClose?(): void;
  /** Below the text, as a rule one `CardActions`. */
  children?: ReactNode;
}

export function HudCard({ icon, tone, title, lines, onClose, children }: HudCardProps) {
  const maxHeight = use(CardRoom);
  const content = (
    <View style={hud.row}>
      <View style={[hud.icon, { backgroundColor: tone.a }]}>
        <Icon name={icon} size={20} color={tone.c} />
      </View>
      <View style={hud.text}>
        {title ? <T w="semibold">{title}</T> : null}
        {lines}
      </View>
      {onClose ? <CloseButton onPress={onClose} /> : null}
    </View>
  );
  return (
    <View style={[usePanelStyle(), hud.card, maxHeight !== null && { maxHeight }]}>
      <GlassFill radius={Radius.rL} />
      {maxHeight === null ? content : <ScrollView style={hud.scroll}>{content}</ScrollView>}
      {children}
    </View>
  );
}

function CloseButton({ onPress }: { onPress(): void }) {
  const { t } = useT();
  const { text2 } = usePalette();
  return (
    <PressableFeedback
      role="button"
      aria-label={t('cancel')}
      hitSlop={{ top: 10, bottom: 10, left: 14, right: 14 }}
      onPress={onPress}
      style={hud.close}
    >
      <Icon name="close" size={20} color={text2} />
    </PressableFeedback>
  );
}

export function CardLine({ color, children }: { color?: string; children: ReactNode }) {
  const { text2 } = usePalette();
  return (
    <T size={13} color={color ?? text2}>
      {children}
    </T>
  );
}

export function CardActions({ gap = 8, children }: { gap?: number; children: ReactNode }) {
  return <View style={[hud.actions, { gap }]}>{children}</View>;
}

export interface CardButtonProps {
  label: string;
  /** A second, smaller line. */
  sub?: string;
  color?: string;
  onPress(): void;
  /** Two of them share a line. */
  wide?: boolean;
  primary?: boolean;
  disabled?: boolean;
}

export function CardButton({ label, sub, color, onPress, wide, primary, disabled }: CardButtonProps) {
  const { accent, onAccent, surface, text, text2 } = usePalette();
  return (
    <PressableFeedback
      role="button"
      aria-disabled={disabled ?? false}
      disabled={disabled}
      onPress={onPress}
      style={[
        hud.button,
        { backgroundColor: primary ? accent : surface },
        wide && hud.wide,
        disabled && hud.disabled,
      ]}
    >
      <T w="semibold" size={14} color={primary ? onAccent : (color ?? text)} fit>
        {label}
      </T>
      {sub ? (
        <T size={12} color={primary ? onAccent : text2} fit>
          {sub}
        </T>
      ) : null}
    </PressableFeedback>
  );
}

export interface PillButtonProps {
  icon: IconName;
  label: string;
  onPress(): void;
  primary?: boolean;
}

export function PillButton({ icon, label, onPress, primary }: PillButtonProps) {
  const { accent, onAccent, surface, text } = usePalette();
  const color = primary ? onAccent : text;
  return (
    <PressableFeedback
      role="button"
      onPress={onPress}
      style={[hud.pill, { backgroundColor: primary ? accent : surface }]}
    >
      <Icon name={icon} size={16} color={color} />
      <T w="semibold" color={color} fit>
        {label}
      </T>
    </PressableFeedback>
  );
}

export interface HudChipProps {
  icon: IconName;
  label: string;
  color?: string;
  /** Without it the chip only tells something. */
  onPress?(): void;
  primary?: boolean;
}

export function HudChip({ icon, label, color, onPress, primary }: HudChipProps) {
  const { accent, onAccent, text } = usePalette();
  const panel = usePanelStyle();
  const drawn = primary ? onAccent : (color ?? text);
  const content = (
    <>
      {primary ? (
        <View style={[hud.fill, { backgroundColor: accent }]} />
      ) : (
        <GlassFill radius={Radius.pill} />
      )}
      <Icon name={icon} size={16} color={drawn} />
      <View style={hud.fitBox}>
        <T w="semibold" size={13} color={drawn} fit>
          {label}
        </T>
      </View>
    </>
  );
  if (!onPress) return <View style={[panel, hud.chip]}>{content}</View>;
  return (
    <PressableFeedback role="button" hitSlop={CHIP_MARGIN} onPress={onPress} style={[panel, hud.chip]}>
      {content}
    </PressableFeedback>
  );
}

/** Points around a chip that take touches for it, up to the middle of the gap to the next one. */
export const CHIP_MARGIN = { top: 5, bottom: 5 };

const centred = { alignItems: 'center', justifyContent: 'center' } as const;

export const hud = StyleSheet.create({
  panel: { borderCurve: 'continuous' },
  disabled: { opacity: 0.4 },
  // Below the rest of the chip, like the glass that it replaces.
  fill: { ...StyleSheet.absoluteFill, zIndex: -1, borderRadius: Radius.pill },
  fitBox: { flexShrink: 1 },
  card: { gap: 12, padding: 16, borderRadius: Radius.rL },
  // A long text moves under the finger; what the driver can do about it stays in reach.
  scroll: { flexGrow: 0, flexShrink: 1 },
  row: { flexDirection: 'row', alignItems: 'flex-start', gap: 12 },
  icon: { ...centred, width: 40, height: 40, borderRadius: 20 },
  text: { flex: 1, gap: 2, minHeight: 40, justifyContent: 'center' },
  close: { minHeight: 40, justifyContent: 'center' },
  actions: { flexDirection: 'row', flexWrap: 'wrap' },
  button: {
    gap: 2,
    minHeight: 44,
    justifyContent: 'center',
    paddingHorizontal: 16,
    paddingVertical: 10,
    borderRadius: 18,
  },
  wide: { flexGrow: 1, minWidth: '40%', alignItems: 'center' },
  pill: {
    ...centred,
    flexDirection: 'row',
    flexGrow: 1,
    gap: 8,
    minWidth: '40%',
    minHeight: 44,
    paddingHorizontal: 12,
    borderRadius: Radius.pill,
  },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: 8,
    maxWidth: '100%',
    height: 36,
    paddingLeft: 12,
    paddingRight: 14,
    borderRadius: Radius.pill,
  },
});
