import { useEffect, useState } from 'react';
import { useT } from '../../../i18n/provider';
import { hushVoice } from '../../../services/voice/voice';
import { sayFirstInstruction } from '../../../services/voice/voiceGuide';
import type { TownRoute } from '../town/lessonTown';

/**
 * The app's own voice, for as long as a lesson shows. The driver may be under way meanwhile: a lesson that has said
 * nothing never silences what is said about the real route.
 */
export function useLessonVoice() {
  const { t, language } = useT();
  const [sample] = useState(() => {
    let isSaid = false;
    return {
      begin() {
        isSaid = true;
      },
      hush() {
        if (isSaid) hushVoice();
        isSaid = false;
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
