/*
 * Gathers what the cards of the home screen depend on into one source: the screen's own state,
 * values read from hooks, and live snapshots of the services. News from any of the subscribed
 * sources calls the listener, and a read then works the cards out anew through `homeCards`. The
 * hook hands the source out without subscribing to it, so its reader decides which changes are
 * worth drawing, as `useHome` does with `useNews`.
 */
import { useMemo } from 'react';
import { useHasUsableMap } from '../../config/packStyle';
import { useFocused } from '../../platform/screens';
import { usePositionPermission } from '../../providers/position';
import { useRuntime } from '../../providers/runtime';
import { speedAlerts } from '../../providers/useSpeedAlerts';
import { adapterStatusOf } from '../../services/navigation/adapterStatus';
import { heldRoute, onHeldRoute } from '../../services/navigation/routeWithoutAdapter';
import { tripUndo } from '../../services/navigation/tripUndo';
import type { Source } from '../../services/source';
import { useLessonsDone } from '../guide/lessonProgress';
import { type HomeCards, type HomeState, homeCards } from './homeCards';

/** What only the screen itself knows. */
export type ScreenState = Pick<
  HomeState,
  | 'placing'
  | 'hasPin'
  | 'isStatusOpen'
  | 'wantsGhost'
  | 'isTouring'
  | 'tourAsks'
  | 'isTourOffered'
  | 'isLessonsInviteDue'
>;

/**
 * Each part of the screen draws again only when its own cards are others, though the position that they hang on is another
 * ten times a second.
 */
export function useHomeCards(screen: ScreenState): Source<HomeCards> {
  const { position, link, recorder, routes, onTheWay, getDevSettings, subscribeDevSettings } = useRuntime();
  const { permission } = usePositionPermission();
  // Hooks can't run inside `getSnapshot`, which is called outside of rendering too, so their
  // values are read here and closed over.
  const shared = { permission, hasMap: useHasUsableMap(), isFocused: useFocused() };
  const lessonsDone = useLessonsDone().size;

  // Stays the same function while the services do, so a reader that subscribes anew for a new
  // function needn't do so at each render.
  const subscribe = useMemo(() => {
    // What `getSnapshot` reads live needs its source here, or the cards stay old until something
    // else tells news. The `subscribe` functions are taken off their objects, so they must work
    // without `this`.
    const sources = [
      ...[position, link, recorder, routes, onTheWay, tripUndo, speedAlerts()].map(
        source => source.subscribe,
      ),
      subscribeDevSettings,
      onHeldRoute,
    ];
    return (listener: () => void) => {
      const ends = sources.map(subscribe => subscribe(listener));
      return () => {
        for (const end of ends) end();
      };
    };
  }, [position, link, recorder, routes, onTheWay, subscribeDevSettings]);

  // Made anew at each render to see the latest `screen`, while the services are read at the moment
  // of the call.
  const getSnapshot = () =>
    homeCards({
      ...screen,
      ...shared,
      lessonsDone,
      position: position.getSnapshot(),
      satellites: position.getSatellites(),
      adapter: adapterStatusOf(link.getSnapshot()),
      protocolSearch: link.getSnapshot().protocolSearch,
      isRecording: recorder.getSnapshot().state === 'recording',
      route: routes.getSnapshot(),
      isRouteHeld: heldRoute() !== null,
      canUndo: tripUndo.getSnapshot() !== null,
      isCameraAhead: speedAlerts().getSnapshot().camera !== null,
      isOnTheWay: onTheWay.get(),
      hasOutageButton: getDevSettings().outageButton,
    });
  return { subscribe, getSnapshot };
}
