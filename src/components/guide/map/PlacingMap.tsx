import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Animated, StyleSheet, View, type ViewStyle } from 'react-native';
import Svg, { Circle, G } from 'react-native-svg';
import { useT } from '../../../i18n/provider';
import type { TextKey } from '../../../i18n/strings';
import { useSwipeBack, useSystemBack } from '../../../platform/screens';
import { usePalette } from '../../../theme/palette';
import { PlacingCard } from '../../hud/PlacingCards';
import { Appear } from '../../overlay/Appear';
import { PlacingPinShape } from '../../overlay/PlacingPin';
import type { Point } from './drawing';
import { CarGlyph, PinDot, PlacedArrow, Puck } from './glyphs';
import { MapFrame, useScale } from './LessonMap';
import { overMap, PlacedChip } from './MapTags';
import { headingTo, PressSurface } from './PressSurface';
import { facesUp, PLACING_FRAME, PLACING_MAP, SNAP_UNITS } from './placingView';
import { useDraggedMap } from './useDraggedMap';
import { useNudgedHeading } from './useNudgedHeading';

export type PlacingPhase = 'idle' | 'position' | 'heading' | 'done';

export interface PlacingMapProps {
  step: PlacingPhase;
  onStep(next: PlacingPhase): void;
  /** Asks for a new map. */
  onCancel(): void;
  /** The streets and what lies between them. */
  scene: ReactNode;
  /** Above the car. */
  marks?: ReactNode;
  /** Where the car really is. It faces up. */
  car: Point;
  carVisible?: boolean;
  /** What the app makes of it. */
  dot: Point & { r: number };
  /** Comes under the pin as the placing begins; without it the map stays as it is. */
  startAt?: Point;
  /** Over the map until the placing begins. `at` gives the place of a point of the map. */
  overlay?(at: (point: Point) => { left: number; top: number }): ReactNode;
  onLongPress?(point: Point): void;
  /** The part of the map in the frame. */
  view?: { height: number; top: number };
}

const WHOLE_FRAME = { height: PLACING_FRAME.h, top: 0 };
/** A tap so near the middle says nothing about a direction. */
const DEAD_POINTS = 8;
const DONE_RADIUS = 10;
const HINT_RING = { up: 80, r: 26 };
const DASHES = '6 4';

/** Puts a car on a drawn map, in the steps of the real one: the position under a pin, then which way it faces. */
export function PlacingMap({
  step,
  onStep,
  onCancel,
  scene,
  marks,
  car,
  carVisible = true,
  dot,
  startAt,
  overlay,
  onLongPress,
  view = WHOLE_FRAME,
}: PlacingMapProps) {
  const { t } = useT();
  const [scale, setScale] = useScale();
  const { top } = view;
  // On a narrow phone it shows more of the map, or the cards would hide the car.
  const height = Math.max(view.height, PLACING_FRAME.h / scale);
  const { pan, onCar, handlers, glideTo } = useDraggedMap(car, { scale, height, top });
  const [headingDeg, setHeading] = useState<number | null>(null);
  const upDeg = useNudgedHeading(0);
  const middle = { x: PLACING_FRAME.w / 2, y: height / 2 };
  const isPlacing = step === 'position' || step === 'heading';

  const begin = useRef(() => {});
  begin.current = () => startAt && glideTo(startAt);
  useEffect(() => {
    if (step === 'position') begin.current();
  }, [step]);

  // Going back leaves the placing, not the lesson.
  useSwipeBack(!isPlacing);
  useSystemBack(() => {
    if (isPlacing) onCancel();
    return isPlacing;
  });

  const world = {
    left: PLACING_MAP.x * scale,
    top: (PLACING_MAP.y - top) * scale,
    width: PLACING_MAP.w * scale,
    height: PLACING_MAP.h * scale,
  };
  const drawing = (
    <Animated.View style={[styles.world, world, { transform: pan.getTranslateTransform() }]}>
      <Svg width="100%" height="100%" viewBox={Object.values(PLACING_MAP).join(' ')}>
        {scene}
        {step === 'position' ? <SnapRing {...car} onCar={onCar} /> : null}
        {carVisible && step !== 'done' ? <CarGlyph {...car} /> : null}
        {marks}
        {step === 'done' ? (
          <Puck {...car} r={DONE_RADIUS} trusted={false} headingDeg={upDeg} />
        ) : (
          <Puck {...dot} trusted={false} headingDeg={step === 'idle' ? upDeg : undefined} />
        )}
      </Svg>
    </Animated.View>
  );

  return (
    <MapFrame
      width={PLACING_FRAME.w}
      height={height}
      drawing={drawing}
      onScale={setScale}
      {...(step === 'position' && handlers)}
      style={step === 'position' && ONLY_DRAGGED}
    >
      {step === 'heading' ? (
        <PressSurface
          label={t('placeHeadingHint')}
          scale={scale}
          onTap={point => {
            const awayPoints = Math.hypot(point.x - middle.x, point.y - middle.y) * scale;
            if (awayPoints > DEAD_POINTS) setHeading(headingTo(middle, point));
          }}
        />
      ) : null}
      {isPlacing ? (
        <View style={styles.marks}>
          <Svg width="100%" height="100%" viewBox={`0 0 ${PLACING_FRAME.w} ${height}`}>
            {step === 'position' ? (
              <G transform={`translate(${middle.x} ${middle.y})`}>
                <PlacingPinShape />
              </G>
            ) : (
              <HeadingMarks {...middle} headingDeg={headingDeg} />
            )}
          </Svg>
        </View>
      ) : null}
      {step === 'idle' && onLongPress ? (
        <PressSurface
          label={t('placeHoldHint')}
          scale={scale}
          onHold={({ x, y }) => onLongPress({ x, y: y + top })}
        />
      ) : null}
      {step === 'idle' ? overlay?.(({ x, y }) => ({ left: x * scale, top: (y - top) * scale })) : null}
      {isPlacing ? (
        <Appear key={step} from="bottom" style={overMap.bottom}>
          <PlacingCard
            step={step}
            hasHeading={headingDeg !== null}
            hint={step === 'position' ? (onCar ? 'placeOnCar' : 'placeHint') : headingHint(headingDeg)}
            disabled={step === 'position' ? !onCar : !facesUp(headingDeg)}
            onCancel={onCancel}
            onNext={() => onStep(step === 'position' ? 'heading' : 'done')}
          />
        </Appear>
      ) : null}
      {step === 'done' ? <PlacedChip onForget={onCancel} /> : null}
    </MapFrame>
  );
}

function headingHint(headingDeg: number | null): TextKey {
  if (headingDeg === null) return 'placeHeadingHint';
  return facesUp(headingDeg) ? 'placeHeadingConfirm' : 'placeWrongWay';
}

/** Where the pin snaps to the car. */
function SnapRing({ x, y, onCar }: Point & { onCar: boolean }) {
  const { ok, mapPin, accent } = usePalette();
  const look = onCar
    ? { fill: ok.c, stroke: ok.c }
    : { fill: mapPin, stroke: accent, strokeDasharray: DASHES };
  return <Circle cx={x} cy={y} r={SNAP_UNITS} fillOpacity={0.16} strokeWidth={2} {...look} />;
}

/** The car's place with the way it faces, and a ring where the right way is. */
function HeadingMarks({ x, y, headingDeg }: Point & { headingDeg: number | null }) {
  const { mapPin } = usePalette();
  const ring = { fill: mapPin, fillOpacity: 0.16, stroke: mapPin, strokeWidth: 2, strokeDasharray: DASHES };
  return (
    <>
      {facesUp(headingDeg) ? null : <Circle cx={x} cy={y - HINT_RING.up} r={HINT_RING.r} {...ring} />}
      {headingDeg === null ? null : <PlacedArrow x={x} y={y} headingDeg={headingDeg} />}
      <PinDot x={x} y={y} halo={false} />
    </>
  );
}

/** A browser would take the finger for its own scrolling. */
const ONLY_DRAGGED = { touchAction: 'none', userSelect: 'none' } as ViewStyle;

const styles = StyleSheet.create({
  world: { position: 'absolute' },
  marks: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
