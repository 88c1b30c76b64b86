import { useEffect, useRef, useState } from 'react';
import { Animated, PanResponder, type PanResponderInstance } from 'react-native';
import { useScrollLock } from '../kit/lessonPage';
import type { Point } from './drawing';
import { isOnCar, type PlacingView, panTo, restingPan } from './placingView';

interface DraggedMap {
  /** Points; drawn without a new rendering. */
  pan: Animated.ValueXY;
  /** The pin in the frame's middle is on the car. */
  onCar: boolean;
  handlers: PanResponderInstance['panHandlers'];
  /** Glides until the point is under the pin. */
  glideTo(point: Point): void;
}

/** A map that follows the finger and comes to rest on the car. Meanwhile the lesson's page stands still. */
export function useDraggedMap(car: Point, view: PlacingView): DraggedMap {
  const latest = useRef({ car, view });
  latest.current = { car, view };
  const lockScroll = useScrollLock();
  const [onCar, setOnCar] = useState(false);
  const [pan] = useState(() => new Animated.ValueXY());

  const spring = (toValue: Point) =>
    Animated.spring(pan, { toValue, overshootClamping: true, useNativeDriver: false }).start();

  const [responder] = useState(() => {
    let grasped: Point = { x: 0, y: 0 };
    const letGo = () => {
      lockScroll(false);
      pan.stopAnimation(at => spring(restingPan(at, latest.current.car, latest.current.view)));
    };
    return PanResponder.create({
      onStartShouldSetPanResponder: () => true,
      onMoveShouldSetPanResponder: () => true,
      onPanResponderTerminationRequest: () => false,
      onPanResponderGrant() {
        lockScroll(true);
        pan.stopAnimation(at => {
          grasped = at;
        });
      },
      onPanResponderMove: (_, { dx, dy }) => pan.setValue({ x: grasped.x + dx, y: grasped.y + dy }),
      onPanResponderRelease: letGo,
      onPanResponderTerminate: letGo,
    });
  });

  useEffect(() => {
    const id = pan.addListener(at => setOnCar(isOnCar(at, latest.current.car, latest.current.view)));
    return () => {
      pan.removeListener(id);
      pan.stopAnimation();
      // The map may go while a finger still moves it.
      lockScroll(false);
    };
  }, [pan, lockScroll]);

  return {
    pan,
    onCar,
    handlers: responder.panHandlers,
    glideTo: point => spring(panTo(point, latest.current.view)),
  };
}
