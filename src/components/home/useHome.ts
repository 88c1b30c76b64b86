import { useEffect, useEffectEvent, useState } from 'react';
import { useScreens } from '../../platform/screens';
import { sameBy, useNews, useRecorderValue, useRuntime } from '../../providers/runtime';
import type { Source } from '../../services/source';
import type { TripState } from '../../triplog/tripDetector';
import { openLessons } from '../guide/lessonProgress';
import type { DroppedPin } from '../hud/pinName';
import type { CameraMode } from '../map/camera/cameraMode';
import { type CameraModeControl, useCameraMode } from '../map/camera/useCameraMode';
import { useMoving } from '../map/orientation/headingUp';
import type { HomeCards } from './homeCards';
import { useHomeCards } from './useHomeCards';
import { type Placing, usePlacing } from './usePlacing';
import { type Tour, useTour } from './useTour';

/** What the driver has opened or begun on the home screen, and how the cards go on with it. */
export interface HomeControls {
  isRecording: boolean;
  camera: CameraModeControl;
  pressCameraButton(): void;
  placing: Placing;
  tour: Tour;
  pin: DroppedPin | null;
  setPin(pin: DroppedPin | null): void;
  /** A finger rested on the map. */
  dropPin(pin: DroppedPin): void;
  toggleStatus(): void;
  showsGhost: boolean;
  toggleGhost(): void;
}

/** `cards` are the last ones that were news to more than the top cards, which follow `allCards` by themselves. */
export function useHome(): { cards: HomeCards; allCards: Source<HomeCards>; home: HomeControls } {
  const { position } = useRuntime();
  const trip = useRecorderValue(({ state }) => state);
  const screens = useScreens();
  const [pin, setPin] = useState<DroppedPin | null>(null);
  const [isStatusOpen, setStatusOpen] = useState(false);
  const [wantsGhost, setWantsGhost] = useState(false);
  const setCameraMode = (mode: CameraMode) => camera.setCameraMode(mode);
  const placing = usePlacing({ navigator: position, setCameraMode, onStart: () => setPin(null) });
  const camera = useDriveCamera(trip, placing.step !== null);
  const tour = useTour({
    onStart: () => setCameraMode('follow'),
    tidy(asked) {
      if (asked !== 'hold') setPin(null);
      if (asked !== 'status') setStatusOpen(false);
    },
    openLessons: () => openLessons(screens),
  });
  const asks = tour.progress?.asks ?? null;
  const allCards = useHomeCards({
    placing: placing.step,
    hasPin: pin !== null,
    isStatusOpen,
    wantsGhost,
    isTouring: tour.progress !== null,
    tourAsks: asks,
    isTourOffered: tour.isOffered,
    isLessonsInviteDue: tour.isLessonsInviteDue,
  });
  const cards = useNews(allCards, isSameBelowTop);
  const isDotAsked = asksForDot(cards);
  const showDot = () => {
    if (camera.cameraMode === 'free') setCameraMode('follow');
  };
  const showAskedDot = useEffectEvent(showDot);
  useEffect(() => {
    if (isDotAsked) showAskedDot();
  }, [isDotAsked]);

  const { showsGhost } = cards;
  const home: HomeControls = {
    isRecording: trip === 'recording',
    camera,
    placing,
    tour,
    pin,
    setPin,
    showsGhost,
    pressCameraButton() {
      setWantsGhost(false);
      camera.toggleCameraMode();
      tour.noteTried('follow');
    },
    dropPin(dropped) {
      setPin(dropped);
      tour.noteTried('hold');
    },
    toggleStatus() {
      setStatusOpen(isOpen => !isOpen);
      if (asks === 'status') tour.noteTried('status');
    },
    toggleGhost() {
      setWantsGhost(!showsGhost);
      // The way back leads to the dot also when the driver has moved the map since.
      if (showsGhost) showDot();
    },
  };
  return { cards, allCards, home };
}

/** Both questions are about the dot, which the driver may have left far off. */
const asksForDot = ({ top }: HomeCards) => top.includes('poseQuestion') || top.includes('manualQuestion');

const isSameBelowTop = sameBy((cards: HomeCards) => {
  const { top, middle, bottom, offersPlacing, showsGhost, isBusy } = cards;
  // The card in the middle glides to another place when the top cards are others.
  const moves = middle && top.join();
  return [asksForDot(cards), middle, moves, bottom.join(), offersPlacing, showsGhost, isBusy];
});

/** The camera's mode, which changes by itself only with the kind of movement and with another way to go. */
function useDriveCamera(trip: TripState, isPlacing: boolean): CameraModeControl {
  const { routes, recorder } = useRuntime();
  return useCameraMode({
    recording: trip === 'recording',
    onTrip: trip === 'recording' || trip === 'lingering',
    // Who places the car has stopped, though in a jam nothing may tell so.
    isMoving: useMoving({ onlyKnown: isPlacing }),
    routes,
    log: text => recorder.note(text),
  });
}
