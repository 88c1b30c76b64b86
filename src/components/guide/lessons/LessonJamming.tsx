/*
 * Plays a short drive in stages on a drawn map, once with an adapter and once without, and
 * explains the current stage in words. One stage number picks a row from the table of the chosen
 * tab, and that row feeds the status pill, the map marks and the explanation, so they stay in
 * step. While playing is on, a timer moves the number forward; choosing a stage or a tab sets the
 * number and stops the timer. The moving marks live in Drive, which glides from the old row's
 * values to the new ones.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { Circle, G, Path } from 'react-native-svg';
import { useT } from '../../../i18n/provider';
import { FitGroup } from '../../../platform/controls';
import { DRAWING_MAX_FONT_SCALE } from '../../../theme/fontScale';
import { Icon } from '../../../theme/icon';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { EVEN_LINES, T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import { Appear } from '../../overlay/Appear';
import { ExplainCard, FadeIn, LessonIntro } from '../kit/LessonKit';
import { LessonTabs } from '../kit/LessonTabs';
import { CarGlyph, Puck } from '../map/glyphs';
import { MiniMap } from '../map/LessonMap';
import { MapChip, SinceTrustedMock, StatusPillMock } from '../map/MapMocks';
import { useMapColors } from '../map/useMapColors';
import {
  JAM_STAGE_DISTANCES,
  JAM_STAGE_LABELS,
  JAM_STAGES,
  JAM_STAGES_NO_ADAPTER,
  type JamStage,
  jamPointAt,
  jamTrail,
} from './jammedDrive';
import { useTween } from './useTween';

/**
 * Shared by the stage timer and the bar animation in RUNNING, so that a bar is full just when its
 * stage ends. With two different times the bar would stop early or be cut off.
 */
const JAM_STAGE_MS = 4000;
/**
 * Has to stay below JAM_STAGE_MS, or the marks would still be moving when the next stage gives
 * them new targets. As it is, they move for 1600 ms and rest for the other 2400 ms.
 */
const JAM_TWEEN_MS = 1600;
const CAR_FADE_MS = 500;
/**
 * Taken from JAM_STAGES alone, although the same index also reads JAM_STAGES_NO_ADAPTER and
 * JAM_STAGE_DISTANCES and is set from the labels. A stage added to one of these lists has to be
 * added to the others.
 */
const LAST_STAGE = JAM_STAGES.length - 1;

/**
 * The blocks leave gaps in which the streets run, so the two must be changed together. The major
 * street at x 120, for example, lies midway between a block that ends at 14 + 86 = 100 and one
 * that starts at 140.
 */
const MAP = {
  width: 358,
  height: 400,
  parks: [{ x: 230, y: 202, w: 110, h: 88 }],
  blocks: [
    { x: 140, y: 202, w: 52, h: 88 },
    { x: 14, y: 202, w: 86, h: 88 },
    { x: 14, y: 330, w: 86, h: 80 },
    { x: 140, y: 330, w: 52, h: 80 },
    { x: 230, y: 330, w: 110, h: 80 },
    { x: 14, y: 100, w: 86, h: 58 },
    { x: 140, y: 100, w: 52, h: 58 },
    { x: 230, y: 100, w: 110, h: 58 },
    { x: 14, y: -10, w: 86, h: 72 },
    { x: 140, y: -10, w: 52, h: 72 },
    { x: 230, y: -10, w: 110, h: 72 },
  ],
  minor: 'M-10 310H370M-10 81H370M210 -10V410',
  major: 'M120 410V180M-10 180H370',
};
/** The street beside the one that the car is on. */
const OTHER_STREET_X = 210;

type JamTab = 'with' | 'without';

/** A drive on which GPS goes away and comes back. */
export function LessonJamming() {
  const { t } = useT();
  const [tab, setTab] = useState<JamTab>('with');
  const [stage, setStage] = useState(0);
  const [playing, setPlaying] = useState(false);
  const withAdapter = tab === 'with';
  // Both tables are read with the same stage number, so the tabs differ in what a row says and not
  // in where the drive has got to.
  const row = (withAdapter ? JAM_STAGES : JAM_STAGES_NO_ADAPTER)[stage];

  // Each stage gets a timer of its own, because a change of stage runs the effect again. The
  // cleanup drops the pending timer on pause, on a jump to another stage and when the lesson
  // closes; without it an old timer would overwrite the stage just chosen.
  useEffect(() => {
    if (!playing) return;
    const timer = setTimeout(() => {
      // The last stage also lasts its full 4 seconds. Then playing goes off and the stage stays,
      // so the end of the drive remains in sight.
      if (stage < LAST_STAGE) setStage(stage + 1);
      else setPlaying(false);
    }, JAM_STAGE_MS);
    return () => clearTimeout(timer);
  }, [playing, stage]);

  // Playing stops as well, so that a stage chosen by hand stays on screen until the user moves on.
  const show = (next: number) => {
    setStage(next);
    setPlaying(false);
  };
  return (
    <>
      <LessonIntro>{t('jamIntro')}</LessonIntro>
      <LessonTabs<JamTab>
        value={tab}
        onChange={next => {
          // The stage goes back to 0 along with the tab, so the other version of the drive is seen
          // from its beginning.
          setTab(next);
          show(0);
        }}
        options={[
          { value: 'with', label: t('jamWithAdapter') },
          { value: 'without', label: t('jamWithoutAdapter') },
        ]}
      />
      <MiniMap {...MAP} marks={<Drive row={row} stage={stage} withAdapter={withAdapter} />}>
        <StatusPillMock {...row} trusted={stage === 0} />
        {row.since ? <SinceTrustedMock {...row.since} /> : null}
        {isCarShown(stage, withAdapter) ? (
          <Appear from="none" style={StyleSheet.absoluteFill}>
            <MapChip text={t('jamCarTag')} style={styles.carTag} />
          </Appear>
        ) : null}
      </MiniMap>
      <View style={styles.controls}>
        <PlayButton
          playing={playing}
          onPress={() => {
            // At the end, play starts over from stage 0. Anywhere else it goes on from the current
            // stage, which then gets its whole 4 seconds again, since a pause keeps no record of
            // the time already spent.
            if (!playing && stage === LAST_STAGE) setStage(0);
            setPlaying(!playing);
          }}
        />
        <FitGroup>
          {JAM_STAGE_LABELS.map((label, index) => (
            <StageButton
              key={label}
              label={t(label)}
              isCurrent={index === stage}
              fill={index > stage ? 'none' : index === stage && playing ? 'running' : 'full'}
              onPress={() => show(index)}
            />
          ))}
        </FitGroup>
      </View>
      {/* While the drive plays, the words change by themselves. */}
      <View aria-live="polite">
        <FadeIn key={`${tab} ${stage}`}>
          <ExplainCard
            rows={[
              { label: t('guideApp'), text: t(row.app) },
              { label: t('guideYou'), text: t(row.you), strong: true },
            ]}
          />
        </FadeIn>
      </View>
    </>
  );
}

/** Without the adapter the dot stays behind, and only the drawing knows where the car is. */
const isCarShown = (stage: number, withAdapter: boolean) => !withAdapter && stage > 0 && stage < LAST_STAGE;

interface DriveProps {
  row: JamStage;
  stage: number;
  withAdapter: boolean;
}

/** All that moves: it is drawn anew at every frame, and nothing else of the lesson is. */
function Drive({ row, stage, withAdapter }: DriveProps) {
  const { bg, warn } = usePalette();
  const colors = useMapColors();
  // The tween runs on the distance along the drive, and the point is looked up from it at each
  // frame. Tweening x and y instead would take the car straight across a corner.
  const carDistance = useTween(JAM_STAGE_DISTANCES[stage], JAM_TWEEN_MS);
  // A row with hold sends the dot back to the distance of stage 0, while the car goes on to the
  // distance of its own stage. Without hold both have the same target.
  const dotDistance = useTween(JAM_STAGE_DISTANCES[row.hold ? 0 : stage], JAM_TWEEN_MS);
  const r = useTween(row.r, JAM_TWEEN_MS);
  // The ring is drawn as long as its opacity is above 0, so it fades out before it is removed. The
  // car glyph does the same with carOpacity.
  const ringOpacity = useTween(row.alt ? 0.7 : 0, JAM_TWEEN_MS);
  const carOpacity = useTween(isCarShown(stage, withAdapter) ? 1 : 0, CAR_FADE_MS);
  const car = jamPointAt(carDistance);
  const dot = jamPointAt(dotDistance);
  const trail = jamTrail(carDistance);
  return (
    <>
      {withAdapter ? (
        <G fill="none" strokeLinecap="round" strokeLinejoin="round" opacity={0.8}>
          <Path d={trail} stroke={bg} strokeWidth={7} />
          <Path d={trail} stroke={colors.car} strokeWidth={3} />
        </G>
      ) : null}
      {carOpacity > 0 ? <CarGlyph {...car} rotate={car.headingDeg} opacity={carOpacity} /> : null}
      {ringOpacity > 0 ? (
        <Circle
          cx={OTHER_STREET_X}
          cy={dot.y}
          r={9}
          fill={'none'}
          stroke={warn.c}
          strokeWidth={2.5}
          opacity={ringOpacity}
        />
      ) : null}
      <Puck {...dot} r={r} trusted={stage === 0} headingDeg={row.hold ? undefined : dot.headingDeg} />
    </>
  );
}

/**
 * Keeps no state: the lesson decides what a press does. The spoken label names what the press will
 * do, so it reads as pause while the drive plays.
 */
function PlayButton({ playing, onPress }: { playing: boolean; onPress(): void }) {
  const { t } = useT();
  const { accent, onAccent } = usePalette();
  return (
    <PressableFeedback
      role="button"
      aria-label={t(playing ? 'jamPause' : 'jamPlay')}
      onPress={onPress}
      style={[styles.play, { backgroundColor: accent }]}
    >
      <Icon name={playing ? 'pause' : 'play_arrow'} size={18} color={onAccent} />
    </PressableFeedback>
  );
}

/**
 * The fill is separate from isCurrent because stages already passed stay filled. With stage 2
 * playing, buttons 0 and 1 are full, 2 is running and later ones are empty; on pause, 2 becomes
 * full too.
 */
interface StageButtonProps {
  label: string;
  isCurrent: boolean;
  /** How much of its bar is filled. */
  fill: 'none' | 'running' | 'full';
  onPress(): void;
}

/**
 * The bar has its fill as key, so a change from full to running mounts a new bar and the animation
 * starts from zero. Without the key the same view would be kept.
 */
function StageButton({ label, isCurrent, fill: filled, onPress }: StageButtonProps) {
  const { groupBg, line, accent, text, text2 } = usePalette();
  // Phones tell the choice by "selected", browsers by "pressed".
  const state = { 'aria-selected': isCurrent, 'aria-pressed': isCurrent };
  return (
    <PressableFeedback
      role="button"
      {...state}
      onPress={onPress}
      style={[styles.stage, isCurrent && { backgroundColor: groupBg }]}
    >
      <View style={[styles.track, { backgroundColor: line }]}>
        {filled === 'none' ? null : (
          <Animated.View
            key={filled}
            style={[styles.bar, { backgroundColor: accent }, filled === 'running' && RUNNING]}
          />
        )}
      </View>
      <View style={styles.stageLabel}>
        <T
          w="semibold"
          size={11}
          color={isCurrent ? text : text2}
          maxFontSizeMultiplier={DRAWING_MAX_FONT_SCALE}
          fit={2}
          style={styles.centred}
        >
          {label}
        </T>
      </View>
    </PressableFeedback>
  );
}

/**
 * Gives only the starting width; the bar then grows to the 100% of its own style. The pace is
 * linear so that the bar shows how much of the stage has passed.
 */
const RUNNING = {
  animationName: { from: { width: '0%' } },
  animationDuration: JAM_STAGE_MS,
  animationTimingFunction: 'linear',
} as const;

/**
 * A plain object, so that it can be spread into a style below. The entry of the same name in
 * styles is another thing: it centres text.
 */
const centred = { alignItems: 'center', justifyContent: 'center' } as const;

const styles = StyleSheet.create({
  carTag: { right: 10, bottom: 10 },
  controls: { flexDirection: 'row', gap: 4 },
  play: { ...centred, width: 44, height: 52, borderRadius: Radius.r },
  stage: { flex: 1, alignItems: 'center', height: 52, paddingTop: 10, borderRadius: Radius.r },
  stageLabel: { flex: 1, alignSelf: 'stretch', justifyContent: 'center', paddingHorizontal: 2 },
  centred: { textAlign: 'center', ...EVEN_LINES },
  track: { width: '78%', height: 4, borderRadius: 2, overflow: 'hidden' },
  bar: { width: '100%', height: '100%', borderRadius: 2 },
});
