/*
 * Draws the shared pieces of the lessons: texts, cards, numbered rows, choice chips, a panel for
 * good news and two animations. They take their colours from the palette at render time and hold
 * no state, so a choice lives in the lesson that shows the chips. The step card builds on the
 * numbered row, which lessons can also use directly with colours of their own.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { Icon } from '../../../theme/icon';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { ScreenSection, StatusDot } from '../../../theme/section';
import { T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';

/** What all lessons are made of, apart from their maps and tabs. */

export function LessonIntro({ children }: { children: ReactNode }) {
  const { text2 } = usePalette();
  return (
    <T color={text2} style={styles.intro}>
      {children}
    </T>
  );
}

/**
 * Labels have to differ within one card, because they also serve as the rows' keys.
 */
export interface Explanation {
  label: string;
  text: string;
  strong?: boolean;
}

/**
 * The label is put in capitals here, so callers pass it in normal case. A strong row differs only
 * in the weight of its text.
 */
export function ExplainCard({ rows }: { rows: readonly Explanation[] }) {
  const { text2 } = usePalette();
  return (
    <ScreenSection>
      {rows.map(({ label, text, strong }) => (
        <View key={label} style={styles.explanation}>
          <T w="semibold" size={12} color={text2} style={styles.label}>
            {label.toUpperCase()}
          </T>
          <T w={strong ? 'medium' : 'regular'} size={14} style={styles.text}>
            {text}
          </T>
        </View>
      ))}
    </ScreenSection>
  );
}

/**
 * Each step's text is its key, so the same text can't stand twice in one card. Numbers start at 1.
 */
export function StepsCard({ steps }: { steps: readonly string[] }) {
  const { accentA, accent } = usePalette();
  return (
    <ScreenSection>
      {steps.map((step, index) => (
        <NumberedRow key={step} number={index + 1} background={accentA} color={accent}>
          {step}
        </NumberedRow>
      ))}
    </ScreenSection>
  );
}

interface NumberedRowProps {
  number: number;
  background: string;
  color: string;
  children: string;
}

/**
 * The circle has a fixed size of 24, so its number may grow by 1.15 at most with the system's font
 * size, while the text beside it has no such limit here.
 */
export function NumberedRow({ number, background, color, children }: NumberedRowProps) {
  return (
    <View style={styles.step}>
      <View style={[styles.number, { backgroundColor: background }]}>
        <T w="semibold" size={13} color={color} maxFontSizeMultiplier={1.15}>
          {number}
        </T>
      </View>
      <T size={14} style={[styles.text, styles.fill]}>
        {children}
      </T>
    </View>
  );
}

/**
 * Typed by the caller's own union of values, so a change hands back one of those and not just any
 * string.
 */
export interface ChoiceChipsProps<Value extends string> {
  options: readonly { value: Value; label: string; color: string }[];
  value: Value;
  onChange(value: Value): void;
  /** How many stand in a line; without it as many as fit. */
  columns?: number;
}

/**
 * The chosen chip is whichever matches the value passed in; a press only reports. If the caller
 * doesn't store the new value, nothing changes on screen. Pressing the chosen chip reports it
 * again.
 */
export function ChoiceChips<Value extends string>({
  options,
  value,
  onChange,
  columns,
}: ChoiceChipsProps<Value>) {
  const { accent, line, groupBg } = usePalette();
  // The 2% taken off each chip leaves room for the gaps of 8. Two columns give 48% each, so 4% is
  // left for one gap; three give about 31.3% each and leave 6% for two gaps. Without that, the
  // last chip of a line would wrap.
  const width = columns ? (`${100 / columns - 2}%` as const) : undefined;
  return (
    <View role="radiogroup" style={styles.chips}>
      {options.map(option => {
        const isChosen = option.value === value;
        // Both looks set a border colour, and the border's width comes from the shared style, so
        // choosing a chip doesn't shift its neighbours.
        const look = isChosen ? { borderColor: accent, backgroundColor: groupBg } : { borderColor: line };
        return (
          <PressableFeedback
            key={option.value}
            role="radio"
            aria-checked={isChosen}
            onPress={() => onChange(option.value)}
            style={[styles.chip, look, { width }]}
          >
            <StatusDot color={option.color} />
            <T w="medium" size={14} fit>
              {option.label}
            </T>
          </PressableFeedback>
        );
      })}
    </View>
  );
}

/** Says that all is in order, and what the driver can do then. */
export function OkPanel({ text, children }: { text: string; children?: ReactNode }) {
  // The live region lets a screen reader announce the text politely, without cutting off what it
  // is saying.
  const { ok } = usePalette();
  return (
    <View style={[styles.ok, { backgroundColor: ok.a }]} aria-live="polite">
      <Icon name="check" size={20} color={ok.c} />
      <T size={14} style={[styles.text, styles.fill]}>
        {text}
      </T>
      {children}
    </View>
  );
}

/** Fades its children in once; a new key does it again. */
export function FadeIn({ children, ms = 400 }: { children: ReactNode; ms?: number }) {
  return <Animated.View style={[FADE, { animationDuration: ms }]}>{children}</Animated.View>;
}

/**
 * There is no end frame, so the fade runs from 0 to the opacity that the view has anyway.
 */
const FADE = { animationName: { from: { opacity: 0 } }, animationTimingFunction: 'ease-in-out' } as const;

/** Draws the eye to a point of its parent. */
export function PulseRing({
  left,
  top,
  size = 80,
}: {
  left: number | `${number}%`;
  top: number | `${number}%`;
  size?: number;
}) {
  const { accent } = usePalette();
  // The anchor has no size, so the negative margin is what centres the ring on the point: a ring
  // of 80 is pulled 40 to the left and 40 up.
  const ring = { width: size, height: size, borderRadius: size / 2, margin: -size / 2, borderColor: accent };
  return (
    <View style={[styles.anchor, { left, top }]}>
      <Animated.View style={[styles.ring, ring, PULSE]} />
    </View>
  );
}

/**
 * A ring of 80 grows from 32 to 112 while it fades out. It is invisible at the end of a round, so
 * the jump back to the small size doesn't show.
 */
const PULSE = {
  animationName: {
    from: { opacity: 0.9, transform: [{ scale: 0.4 }] },
    to: { opacity: 0, transform: [{ scale: 1.4 }] },
  },
  animationDuration: 1400,
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const;

const centred = { alignItems: 'center', justifyContent: 'center' } as const;

/**
 * The number's circle is 24 high with margins of -2, so it takes up 20, just like a line of the
 * text beside it. The anchor lets touches through to what lies below the ring.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  intro: { lineHeight: 21 },
  explanation: { gap: 3, paddingVertical: 14 },
  label: { letterSpacing: 0.3 },
  text: { lineHeight: 20 },
  step: { flexDirection: 'row', alignItems: 'baseline', gap: 12, paddingVertical: 14 },
  number: { ...centred, width: 24, height: 24, marginVertical: -2, borderRadius: 12 },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    height: 42,
    paddingHorizontal: 14,
    borderWidth: 1.5,
    borderRadius: Radius.pill,
  },
  ok: { flexDirection: 'row', alignItems: 'center', gap: 10, padding: 14, borderRadius: Radius.rL },
  anchor: { position: 'absolute', width: 0, height: 0, pointerEvents: 'none' },
  ring: { position: 'absolute', borderWidth: 3 },
});
