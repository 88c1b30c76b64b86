import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import Svg, { Path } from 'react-native-svg';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { CardActions, CardButton } from '../overlay/HudKit';
import {
  cardPlace,
  type Frame,
  holePath,
  scrimPath,
  type TourFrames,
  type TourStep,
  type TourTry,
  tourSteps,
} from './tourSteps';

/** What the tour points at. */
export type TourTargets = Record<'status' | 'follow' | 'toolbar', RefObject<View | null>>;

export interface MapTourProps {
  targets: TourTargets;
  /** Counted from 0. */
  step: number;
  onStep(step: number): void;
  /** Another number when the targets may have moved. */
  layoutVersion: number;
  tried: ReadonlySet<TourTry>;
  /** The shown step asks to try this, or nothing. */
  onStop(asks: TourTry | null): void;
  onClose(isFinished: boolean): void;
}

/** Explains the home screen part by part, each bright in a dimmed screen. */
export function MapTour({ targets, step, layoutVersion, tried, onStop, ...answers }: MapTourProps) {
  const { t } = useT();
  const layer = useRef<View>(null);
  const frames = useFrames(layer, targets, layoutVersion);
  const steps = frames ? tourSteps(frames) : [];
  const current = steps[Math.min(step, steps.length - 1)];

  const asks = current?.tries?.id ?? null;
  const tellAsked = useEffectEvent(onStop);
  useEffect(() => tellAsked(asks), [asks]);

  const isDone = current?.tries !== undefined && tried.has(current.tries.id);
  return (
    <View ref={layer} style={styles.layer} role="dialog" aria-modal aria-label={current && t(current.title)}>
      {frames && current ? (
        <>
          <Scrim window={frames.window} step={current} />
          <Blocks window={frames.window} step={current} />
          {current.tries?.id === 'hold' && !isDone ? <Ring hole={current.hole} /> : null}
          <StepCard
            step={step}
            isDone={isDone}
            {...answers}
            content={current}
            total={steps.length}
            place={cardPlace(current.hole, frames.window)}
          />
        </>
      ) : null}
    </View>
  );
}

/** Measured together, so that a step never points at where something was. */
function useFrames(layer: RefObject<View | null>, targets: TourTargets, version: number): TourFrames | null {
  const [frames, setFrames] = useState<TourFrames | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is the reason to measure
  useEffect(() => {
    let isCurrent = true;
    const { status, follow, toolbar } = targets;
    Promise.all([layer, status, follow, toolbar].map(measure)).then(([own, ...found]) => {
      if (!own || !isCurrent) return;
      const [status, follow, toolbar] = found.map(
        frame => frame && { ...frame, x: frame.x - own.x, y: frame.y - own.y },
      );
      setFrames({ window: { ...own, x: 0, y: 0 }, status, follow, toolbar });
    });
    return () => {
      isCurrent = false;
    };
  }, [layer, targets, version]);
  return frames;
}

function measure({ current: view }: RefObject<View | null>): Promise<Frame | null> {
  return new Promise(resolve => {
    if (!view) return resolve(null);
    view.measureInWindow((x, y, w, h) => resolve(w > 0 ? { x, y, w, h } : null));
  });
}

interface SceneProps {
  window: Frame;
  step: TourStep;
}

function Scrim({ window, step }: SceneProps) {
  return (
    <View style={styles.drawing}>
      <Svg width={window.w} height={window.h}>
        <Path d={scrimPath(window, step)} fill="rgba(14,13,12,0.62)" fillRule="evenodd" />
        <Path d={holePath(step)} fill="none" stroke="#FFFFFF" strokeWidth={2} />
      </Svg>
    </View>
  );
}

/** Takes the touches that aren't for what the step asks to try. */
function Blocks({ window: { h }, step: { hole, tries } }: SceneProps) {
  if (!tries) return <View style={StyleSheet.absoluteFill} />;
  const below = hole.y + hole.h;
  return (
    <>
      <View style={[styles.block, { left: 0, right: 0, top: 0, height: Math.max(0, hole.y) }]} />
      <View style={[styles.block, { left: 0, right: 0, top: below, height: Math.max(0, h - below) }]} />
      <View style={[styles.block, { left: 0, width: Math.max(0, hole.x), top: hole.y, height: hole.h }]} />
      <View style={[styles.block, { left: hole.x + hole.w, right: 0, top: hole.y, height: hole.h }]} />
    </>
  );
}

function Ring({ hole: { x, y, w, h } }: { hole: Frame }) {
  const { accent } = usePalette();
  const place = { left: x, top: y, width: w, height: h, borderRadius: w / 2 };
  return <Animated.View style={[styles.ring, place, { borderColor: accent }, PULSE]} />;
}

/** The platform's own animation: it goes on while the app is busy with its map. */
const PULSE = {
  animationName: {
    from: { opacity: 0.9, transform: [{ scale: 0.4 }] },
    to: { opacity: 0, transform: [{ scale: 1.2 }] },
  },
  animationDuration: 1400,
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const;

interface StepCardProps extends Pick<MapTourProps, 'step' | 'onStep' | 'onClose'> {
  content: TourStep;
  total: number;
  isDone: boolean;
  place: ReturnType<typeof cardPlace>;
}

function StepCard({ content, step, total, isDone, place, onStep, onClose }: StepCardProps) {
  const { t } = useT();
  const { groupBg, accent, text2, ok } = usePalette();
  const texts = useRef<ScrollView>(null);
  const isLast = step >= total - 1;
  return (
    <View style={[styles.card, place, { backgroundColor: groupBg }]}>
      <View style={styles.head}>
        <T w="semibold" size={12} color={accent} style={styles.count}>
          {fill(t('tourStep'), { n: step + 1, total })}
        </T>
        <PressableFeedback role="button" hitSlop={10} onPress={() => onClose(false)}>
          <T w="medium" size={13} color={text2}>
            {t('tourSkip')}
          </T>
        </PressableFeedback>
      </View>
      <ScrollView
        ref={texts}
        // The praise comes last.
        onContentSizeChange={() => isDone && texts.current?.scrollToEnd()}
        style={styles.scroll}
        contentContainerStyle={styles.texts}
      >
        <T w="semibold" size={18} style={styles.title}>
          {t(content.title)}
        </T>
        <T size={14} color={text2} style={styles.body}>
          {t(content.body)}
        </T>
        {isDone && content.tries ? (
          <View style={styles.done} aria-live="polite">
            <Icon name="check" size={18} color={ok.c} />
            <T size={14} style={[styles.body, styles.praise]}>
              {t(content.tries.done)}
            </T>
          </View>
        ) : null}
      </ScrollView>
      <View style={styles.actions}>
        <CardActions>
          {step > 0 ? <CardButton label={t('tourBack')} onPress={() => onStep(step - 1)} wide /> : null}
          <CardButton
            label={t(isLast ? 'tourDone' : 'tourNext')}
            onPress={() => (isLast ? onClose(true) : onStep(step + 1))}
            wide
            primary
          />
        </CardActions>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
  drawing: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  block: { position: 'absolute' },
  ring: { position: 'absolute', borderWidth: 3, pointerEvents: 'none' },
  card: {
    position: 'absolute',
    gap: 8,
    padding: 18,
    borderRadius: Radius.rL,
    borderCurve: 'continuous',
  },
  head: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  count: { letterSpacing: 0.4 },
  // In a low window with large text; the buttons stay in reach.
  scroll: { flexGrow: 0 },
  texts: { gap: 8 },
  title: { lineHeight: 23 },
  body: { lineHeight: 20 },
  done: { flexDirection: 'row', gap: 8 },
  praise: { flexShrink: 1 },
  actions: { marginTop: 4 },
});
