import { memo, type ReactNode, type Ref, useContext, useMemo, useState } from 'react';
import {
  type GestureResponderEvent,
  type Insets,
  Pressable,
  type PressableProps,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native';
import Animated, {
  cancelAnimation,
  Easing,
  ReduceMotion,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withTiming,
} from 'react-native-reanimated';
import { usePalette } from './palette';
import { type AnimatePress, pressFeedback } from './pressFeedback';
import { useReduceMotion } from './reduceMotion';
import { RowSlotContext, rowOverlay } from './rowSlot';

const PRESSED_OPACITY = 0.55;
const PRESSED_SCALE = 0.94;
const ROW_OVERLAY_OPACITY = 0.14;

/** In a browser the press of a tap is reported up to this long after its release. */
const PRESS_REPORT_MS = 50;

const AnimatedPressable = Animated.createAnimatedComponent(Pressable);

export interface PressState {
  pressed: boolean;
  /** Always false: nothing hovers over a phone. */
  hovered: boolean;
}

export interface PressableFeedbackProps extends Omit<PressableProps, 'style' | 'children'> {
  /** A button dims and shrinks; a row is tinted as a whole. */
  look?: 'button' | 'row';
  style?: StyleProp<ViewStyle> | ((state: PressState) => StyleProp<ViewStyle>);
  children?: ReactNode | ((state: PressState) => ReactNode);
  ref?: Ref<View>;
}

/** What every button and tappable row is made of. */
export function PressableFeedback({
  look = 'button',
  style,
  children,
  disabled,
  hitSlop,
  onPressIn,
  onPressOut,
  onPress,
  onLongPress,
  ...props
}: PressableFeedbackProps) {
  const progress = useSharedValue(0);
  const feedback = useMemo(() => pressFeedback(Date.now, animation(progress), laterThanPress), [progress]);
  const [pressed, setPressed] = useState(false);
  const [touched, setTouched] = useState(false);
  const redraws = typeof style === 'function' || typeof children === 'function';
  const state = { pressed, hovered: false };
  const ownStyle = typeof style === 'function' ? style(state) : style;
  const flat = useMemo(() => StyleSheet.flatten(ownStyle) ?? {}, [ownStyle]);

  const reported = (handler: ((event: GestureResponderEvent) => void) | null | undefined) =>
    handler &&
    ((event: GestureResponderEvent) => {
      feedback.press();
      handler(event);
    });

  const target: PressableProps = {
    ...props,
    ...WITHOUT_DELAY,
    disabled,
    hitSlop,
    onPressIn(event) {
      if (!disabled) feedback.pressIn();
      if (redraws) setPressed(true);
      setTouched(true);
      onPressIn?.(event);
    },
    onPressOut(event) {
      feedback.pressOut();
      if (redraws) setPressed(false);
      onPressOut?.(event);
    },
    onPress: reported(onPress),
    onLongPress: reported(onLongPress),
    children: (
      <>
        {hitSlop ? <TouchMargin size={hitSlop} /> : null}
        {look === 'row' && touched && <RowOverlay progress={progress} row={flat} />}
        {typeof children === 'function' ? children(state) : children}
      </>
    ),
  };
  // A row doesn't move itself, and long lists hold many: most are never touched, and have no look for it.
  if (look === 'row') return <Pressable {...target} style={ownStyle} />;
  return <ButtonTarget {...target} progress={progress} style={flat} />;
}

interface ButtonTargetProps extends Omit<PressableProps, 'style'> {
  progress: SharedValue<number>;
  style: ViewStyle;
}

function ButtonTarget({ progress, style, ...target }: ButtonTargetProps) {
  return <AnimatedPressable {...target} style={[style, useButtonLook(progress, style)]} />;
}

// The browser's pressable waits 50 ms before it reports a touch, in which a quick tap is over.
const WITHOUT_DELAY = { delayPressIn: 0 };

function laterThanPress(run: () => void): void {
  setTimeout(run, PRESS_REPORT_MS);
}

function animation(progress: SharedValue<number>): AnimatePress {
  return (target, duration, delayMs) => {
    // Without this the earlier animation would go on during the delay.
    cancelAnimation(progress);
    const easing = target === 1 ? Easing.out(Easing.quad) : Easing.inOut(Easing.quad);
    // Reduced motion is up to the looks: the dimming stays.
    const timing = withTiming(target, { duration, easing, reduceMotion: ReduceMotion.Never });
    progress.value = delayMs > 0 ? withDelay(delayMs, timing, ReduceMotion.Never) : timing;
  };
}

function useButtonLook(progress: SharedValue<number>, { opacity, transform }: ViewStyle) {
  const still = useReduceMotion();
  const base = typeof opacity === 'number' ? opacity : 1;
  return useAnimatedStyle(() => {
    const dimmed = { opacity: base * (1 - (1 - PRESSED_OPACITY) * progress.value) };
    if (transform !== undefined && !Array.isArray(transform)) return dimmed;
    const scale = still ? 1 : 1 - (1 - PRESSED_SCALE) * progress.value;
    return { ...dimmed, transform: [...(transform ?? []), { scale }] };
    // Named for pages that are built without the compiler that would find them.
  }, [progress, base, transform, still]);
}

interface RowOverlayProps {
  progress: SharedValue<number>;
  row: ViewStyle;
}

const RowOverlay = memo(function RowOverlay({ progress, row }: RowOverlayProps) {
  const palette = usePalette();
  const slot = useContext(RowSlotContext);
  const tint = useAnimatedStyle(() => ({ opacity: ROW_OVERLAY_OPACITY * progress.value }));
  return (
    <Animated.View
      style={[styles.overlay, { backgroundColor: palette.text }, rowOverlay(row, slot), tint]}
      aria-hidden
    />
  );
});

/** A browser knows no touch margin: there a child that reaches past the pressable takes the touches. */
function TouchMargin({ size }: { size: number | Insets }) {
  const {
    top = 0,
    right = 0,
    bottom = 0,
    left = 0,
  } = typeof size === 'number' ? { top: size, right: size, bottom: size, left: size } : size;
  return <View style={{ position: 'absolute', top: -top, right: -right, bottom: -bottom, left: -left }} />;
}

const styles = StyleSheet.create({
  overlay: { position: 'absolute', top: 0, bottom: 0, pointerEvents: 'none' },
});
