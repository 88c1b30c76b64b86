import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { type GestureResponderHandlers, PanResponder, type View } from 'react-native';
import { drawnAt } from '../../platform/controls';
import { type DragList, RowDrag } from './rowDrag';

export interface StopDrag {
  drag: RowDrag;
  /** What the handle of each row takes to be dragged. */
  handlers: GestureResponderHandlers[];
  /** Takes the view of a row. */
  measured(i: number): (view: View | null) => void;
}

export interface StopDragOptions extends Pick<DragList, 'move' | 'onDragging'> {
  keys: readonly string[];
}

/** Lets rows be dragged into another order, which is theirs only when `keys` come in that order. */
export function useStopDrag(options: StopDragOptions): StopDrag {
  const { keys } = options;
  const latest = useRef(options);
  latest.current = options;
  const views = useRef<(View | null)[]>([]);
  const [drag] = useState(
    () =>
      new RowDrag({
        keys: () => latest.current.keys,
        places: () => latest.current.keys.map((_, i) => placeOf(views.current[i])),
        move: (key, steps) => latest.current.move(key, steps),
        onDragging: on => latest.current.onDragging(on),
      }),
  );

  // When the car reaches a stop meanwhile, the rows under the finger are no longer those it took.
  const order = keys.join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another order is the reason.
  useLayoutEffect(() => () => drag.end(), [order, drag]);

  const count = keys.length;
  const handlers = useMemo(() => Array.from({ length: count }, (_, i) => handlersOf(drag, i)), [count, drag]);
  const measured = (i: number) => (view: View | null) => {
    views.current[i] = view;
  };
  return { drag, handlers, measured };
}

const placeOf = (view: View | null | undefined) => (view ? drawnAt(view) : undefined);

function handlersOf(drag: RowDrag, i: number): GestureResponderHandlers {
  const { panHandlers } = PanResponder.create({
    onStartShouldSetPanResponder: () => true,
    onMoveShouldSetPanResponder: () => true,
    // Otherwise the page would take the finger to scroll.
    onPanResponderTerminationRequest: () => false,
    onPanResponderGrant: () => drag.begin(i),
    onPanResponderMove: (_event, { dy }) => drag.follow(dy),
    onPanResponderRelease: () => drag.drop(),
    onPanResponderTerminate: () => drag.end(),
  });
  return panHandlers;
}
