import { useEffect, useState } from 'react';
import { useT } from '../i18n/provider';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import { getRuntime } from '../services/runtime/appRuntime';
import { hushVoice, keepVoice, setVoiceNote } from '../services/voice/voice';
import { VoiceGuide } from '../services/voice/voiceGuide';
import { applyVoiceSettings, useVoiceName } from '../services/voice/voiceSettings';

const note = (text: string) => getRuntime().recorder.note(text);

/** Speaks along the route while the screen shows. */
export function useVoiceGuidance(
  route: RouteSnapshot | null,
  speedMps: number | undefined,
  muted: boolean,
): void {
  const { t, language } = useT();
  const voice = useVoiceName();
  const [guide] = useState(() => new VoiceGuide(note));

  useEffect(() => {
    setVoiceNote(note);
    applyVoiceSettings();
    return guide.claim();
  }, [guide]);

  useEffect(() => {
    keepVoice(language, voice).catch(error => console.warn('the voice needs a network', error));
  }, [language, voice]);

  useEffect(() => {
    guide.update(route, speedMps, muted, t, language);
  }, [guide, route, speedMps, muted, t, language]);

  const hasRoute = route !== null;
  useEffect(() => {
    if (!hasRoute) hushVoice();
  }, [hasRoute]);
}
