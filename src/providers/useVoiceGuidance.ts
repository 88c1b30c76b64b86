import { useEffect, useState } from 'react';
import { useT } from '../i18n/provider';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import { getRuntime } from '../services/runtime/appRuntime';
import { hushVoice, keepVoice, setVoiceNote } from '../services/voice/voice';
import { VoiceGuide } from '../services/voice/voiceGuide';
import { applyVoiceSettings, useVoiceName } from '../services/voice/voiceSettings';
import { sameBy, useNews, useRuntime } from './runtime';

const note = (text: string) => getRuntime().recorder.note(text);

/** Speaks along the route while the screen shows. It listens by itself: to draw a component for each position would cost more. */
export function useVoiceGuidance(muted: boolean): void {
  const { routes, position } = useRuntime();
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
    const speak = () =>
      guide.update(routes.getSnapshot(), position.getSnapshot()?.speedMps, muted, t, language);
    speak();
    return routes.subscribe(speak);
  }, [guide, routes, position, muted, t, language]);

  const hasRoute = useNews(routes, isSameThere) !== null;
  useEffect(() => {
    if (!hasRoute) hushVoice();
  }, [hasRoute]);
}

const isSameThere = sameBy((route: RouteSnapshot | null) => [route === null]);
