import { useEffect, useRef, useState } from 'react';
import { useT } from '../../i18n/provider';
import type { Unsubscribe } from '../../platform/emitter';
import type { AudioOutputInfo } from '../../platform/modules/audioOutput';
import { useRuntime, useVehicleLinkValue } from '../../providers/runtime';
import type { ShownPosition } from '../../services/position/shownPosition';
import { placeCarPhrase } from '../../services/voice/phrases';
import {
  canPlayOnSpeaker,
  currentAudioOutput,
  isOffPhone,
  onAudioOutput,
} from '../../services/voice/speakers';
import { sayOnSpeaker } from '../../services/voice/voice';

/** Later the driver is on the way, and a reminder would only disturb. */
const AFTER_START_MS = 120_000;
/** So long after the first phrase, a car that takes the sound over may have swallowed it. */
export const AGAIN_WITHIN_MS = 20_000;
/** The car needs a moment before it plays what it has taken over. */
export const AGAIN_AFTER_MS = 2000;

export interface PlaceReminderProps {
  /** The home screen offers to place the car. */
  offered: boolean;
  /** The voice is off. */
  muted: boolean;
  dot: ShownPosition | null;
}

/** Says once after the engine has started that the car should be placed on the map. */
export function usePlaceReminder({ offered, muted, dot }: PlaceReminderProps): void {
  const { t, language } = useT();
  const { recorder } = useRuntime();
  const engine = useVehicleLinkValue(link => link.engine);
  /** When the engine first started since the ignition came on. */
  const [startedAtMs, setStartedAtMs] = useState<number | null>(null);
  const isSaid = useRef(false);
  const endWatch = useRef<Unsubscribe>(() => {});
  const isWanted = useRef(false);
  isWanted.current = offered && !muted;

  useEffect(() => {
    if (engine === 'ignition-off') {
      setStartedAtMs(null);
      isSaid.current = false;
    }
    if (engine === 'engine-running') setStartedAtMs(before => before ?? Date.now());
  }, [engine]);

  const isDue = offered && dotSettled(dot);
  useEffect(() => {
    if (!isDue || isSaid.current || startedAtMs === null) return;
    if (Date.now() - startedAtMs > AFTER_START_MS) return;
    isSaid.current = true;
    if (muted) {
      recorder.note('voice muted: place-car');
      return;
    }
    const say = () => sayOnSpeaker([placeCarPhrase(t)], language);
    say();
    if (canPlayOnSpeaker) return;
    endWatch.current();
    endWatch.current = sayAgainOnCarAudio(currentAudioOutput(), onAudioOutput, ({ kind, name }) => {
      if (!isWanted.current) return;
      const output = name ? `${kind} "${name}"` : kind;
      recorder.note(`voice: place-car again, the audio moved to ${output}`);
      say();
    });
  }, [isDue, startedAtMs, muted, t, language, recorder]);

  useEffect(() => () => endWatch.current(), []);
}

/** Whether the position no longer waits for the car's first data, which may yet bring it to its place. */
export function dotSettled(dot: ShownPosition | null): boolean {
  return dot !== null && !dot.waitingForCar;
}

/** Repeats what was just said when the sound soon moves off the phone, once; the function that it gives ends that. */
export function sayAgainOnCarAudio(
  current: AudioOutputInfo | null,
  subscribe: (listener: (output: AudioOutputInfo) => void) => Unsubscribe,
  say: (output: AudioOutputInfo) => void,
): Unsubscribe {
  const before = current && keyOf(current);
  const end = subscribe(output => {
    if (!isOffPhone(output) || keyOf(output) === before) return;
    end();
    clearTimeout(timer);
    timer = setTimeout(() => say(output), AGAIN_AFTER_MS);
  });
  let timer = setTimeout(end, AGAIN_WITHIN_MS);
  return () => {
    end();
    clearTimeout(timer);
  };
}

const keyOf = ({ kind, name }: AudioOutputInfo) => `${kind} ${name}`;
