import { useEffect, useRef } from 'react';
import { useT } from '../../../i18n/provider';
import { sayFirstInstruction } from '../../../services/voice/voiceGuide';
import type { TownRoute } from '../town/lessonTown';

/**
 * The app's own voice, for as long as a lesson shows. The driver may be under way meanwhile: a lesson silences only
 * what it has said itself, never what is said about the real route.
 */
export function useLessonVoice() {
  const { t, language } = useT();
  const silence = useRef(() => {});
  const hush = () => silence.current();
  useEffect(() => () => silence.current(), []);
  return {
    hush,
    /** Says the first turn, as loud as the driver's own volume unless told otherwise. */
    say({ snapshot }: TownRoute, volume?: number) {
      silence.current = sayFirstInstruction(snapshot.maneuvers ?? [], t, language, volume) ?? silence.current;
    },
  };
}
