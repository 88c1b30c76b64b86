import { useEffect, useState } from 'react';
import { useT } from '../../../i18n/provider';
import { nowMs } from '../../../platform/clock';
import { hushVoice } from '../../../services/voice/voice';
import { sayFirstInstruction } from '../../../services/voice/voiceGuide';
import type { TownRoute } from '../town/lessonTown';

/** A sample is over by then, and what sounds is about the real route. */
const SAMPLE_MS = 10_000;

/**
 * The app's own voice, for as long as a lesson shows. The driver may be under way meanwhile: a lesson silences only
 * what it has said itself, never what is said about the real route.
 */
export function useLessonVoice() {
  const { t, language } = useT();
  const [sample] = useState(() => {
    let endMs = Number.NEGATIVE_INFINITY;
    return {
      begin() {
        endMs = nowMs() + SAMPLE_MS;
      },
      hush() {
        if (nowMs() < endMs) hushVoice();
        endMs = Number.NEGATIVE_INFINITY;
      },
    };
  });
  useEffect(() => sample.hush, [sample]);
  return {
    hush: sample.hush,
    /** Says the first turn, as loud as the driver's own volume unless told otherwise. */
    say({ snapshot }: TownRoute, volume?: number) {
      if (!snapshot.maneuvers) return;
      sample.begin();
      sayFirstInstruction(snapshot.maneuvers, t, language, volume);
    },
  };
}
