import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import type { LatLon } from '../../nav/geo/frame';
import { bearingRad, haversineM } from '../../nav/geo/geodesy';
import type { NavigatorService } from '../../services/position/navigatorService';
import type { CameraMode } from '../map/camera/cameraMode';
import type { MapPlacing, PlacedMark } from '../map/placingSteps';
import { onPlacingRequest, takePlacingRequest } from './placingRequest';

/** The mark of a placed car goes when the dot is farther from it. */
const MARK_KEPT_M = 50;

/** The car's place as it is being chosen. */
interface Draft {
  /** Where the map began to look for it. */
  from: LatLon | null;
  at: LatLon | null;
  headingRad: number | null;
}

interface Placed {
  at: LatLon;
  headingRad: number;
}

export interface PlacingInput {
  navigator: Pick<
    NavigatorService,
    'getSnapshot' | 'subscribe' | 'manual' | 'setUserPosition' | 'answerManual' | 'discardManualPosition'
  >;
  setCameraMode(mode: CameraMode): void;
  onStart(): void;
}

export interface Placing extends MapPlacing {
  hasHeading: boolean;
  /** Begins at the shown position unless told otherwise. */
  start(at?: LatLon): void;
  stop(): void;
  /** The car is under the pin. */
  placeHere(): void;
  finish(): void;
  /** `answered`: the driver was asked and isn't there any more. */
  forgetManual(answered?: boolean): void;
}

/** Lets the driver put the car on the map: first its place, under a pin in the middle, then the way it faces. */
export function usePlacing({ navigator, setCameraMode, onStart }: PlacingInput): Placing {
  const [draft, setDraft] = useState<Draft | null>(null);
  const [placed, setPlaced] = useState<Placed | null>(null);
  // Not drawn: the map tells it with each of its movements.
  const center = useRef<LatLon | null>(null);

  const start = (at?: LatLon) => {
    const { lat, lon } = at ?? navigator.getSnapshot() ?? {};
    const from = lat === undefined || lon === undefined ? null : { lat, lon };
    onStart();
    center.current = from;
    setDraft({ from, at: null, headingRad: null });
    setPlaced(null);
    setCameraMode('free');
  };
  const stop = () => {
    setDraft(null);
    setCameraMode('follow');
  };

  const startAsAsked = useEffectEvent(() => {
    const request = takePlacingRequest();
    if (request) start(request.at ?? undefined);
  });
  useEffect(() => onPlacingRequest(() => startAsAsked()), []);

  useEffect(() => {
    if (!placed) return;
    let hasArrived = false;
    return navigator.subscribe(() => {
      const dot = navigator.getSnapshot();
      if (!dot) return;
      const isNear = haversineM(dot, placed.at) <= MARK_KEPT_M;
      // The dot takes a moment to get there.
      hasArrived ||= isNear || navigator.manual === null;
      if (hasArrived && !isNear) setPlaced(null);
    });
  }, [navigator, placed]);

  return {
    step: draft && (draft.at ? 'heading' : 'position'),
    from: draft?.from ?? null,
    hasHeading: draft?.headingRad != null,
    mark: useMemo(() => markOf(draft, placed), [draft, placed]),
    start,
    stop,
    setCenter(at) {
      center.current = at;
    },
    placeHere() {
      const at = center.current;
      if (draft && at) setDraft({ ...draft, at });
    },
    aim(at) {
      if (draft?.at) setDraft({ ...draft, headingRad: bearingRad(draft.at, at) });
    },
    finish() {
      const { at, headingRad } = draft ?? {};
      if (!at || headingRad == null) return;
      // Without its sensors the service takes no place, and a mark would pretend that it had.
      if (navigator.setUserPosition(at, headingRad)) setPlaced({ at, headingRad });
      stop();
    },
    forgetManual(answered = false) {
      if (answered) navigator.answerManual(false);
      else navigator.discardManualPosition();
      setPlaced(null);
    },
  };
}

function markOf(draft: Draft | null, placed: Placed | null): PlacedMark | null {
  if (draft) return draft.at && { at: draft.at, headingRad: draft.headingRad, draft: true };
  return placed && { ...placed, draft: false };
}
