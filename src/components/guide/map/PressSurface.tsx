import { useEffect, useState } from 'react';
import { type GestureResponderEvent, Pressable, StyleSheet } from 'react-native';
import { deg } from '../../../nav/geo/angle';
import { pressPoint } from '../../../platform/controls';
import { type Touch, watchHolds } from '../../../platform/holding';
import { ignoreTapAtEnd } from '../../../platform/touches';
import type { Point } from './drawing';

const HOLD_MS = 400;

export interface PressSurfaceProps {
  /** What a press does, for screen readers. */
  label: string;
  /** Points per unit of the drawing. */
  scale: number;
  /** With the pressed point, in units from the frame's corner. */
  onTap?(point: Point): void;
  onHold?(point: Point): void;
}

/** Takes presses on the whole map. */
export function PressSurface({ label, scale, onTap, onHold }: PressSurfaceProps) {
  const [holds] = useState(() => watchHolds(HOLD_MS));
  useEffect(() => holds.forget, [holds]);
  const pointOf = (event: GestureResponderEvent) => {
    const { x, y } = pressPoint(event);
    return { x: x / scale, y: y / scale };
  };
  return (
    <Pressable
      role="button"
      aria-label={label}
      unstable_pressDelay={0}
      onPress={onTap && (event => onTap(pointOf(event)))}
      {...(onHold && {
        onPressIn(event) {
          const point = pointOf(event);
          holds.down(touchOf(event), () => {
            // A card may come up right where the finger is.
            ignoreTapAtEnd();
            onHold(point);
          });
        },
        onPressMove: event => holds.move(touchOf(event)),
        onPressOut: event => (isLifted(event) ? holds.up(touchOf(event)) : holds.forget()),
        // Keeps the browser's own menu away.
        onLongPress() {},
      })}
      style={StyleSheet.absoluteFill}
    />
  );
}

const touchOf = ({ nativeEvent: { pageX, pageY, timestamp } }: GestureResponderEvent): Touch => ({
  x: pageX,
  y: pageY,
  timeStamp: timestamp,
});

/** Otherwise the page scrolls with the finger, or it was a key, whose end comes as the browser's own event. */
const isLifted = ({ nativeEvent }: { nativeEvent?: object }) =>
  nativeEvent !== undefined && ['touchend', 'mouseup'].includes((nativeEvent as Event).type);

/** Clockwise from up, from -180 to 180. */
export function headingTo(from: Point, to: Point): number {
  return deg(Math.atan2(to.x - from.x, from.y - to.y));
}
