import { useEffect } from 'react';
import { appStrings } from '../i18n/provider';
import { getRuntime } from '../services/runtime/appRuntime';
import { speedBesideCard } from '../services/speed/cameraWords';
import { SpeedAlerts, type SpeedAlertsSnapshot, type SpeedReading } from '../services/speed/speedAlerts';
import { loadSpeedPreferences, subscribeSpeedPreferences } from '../services/speed/speedPreferences';
import { cameraPhrase } from '../services/voice/phrases';
import { playSpeedWarning, sayPhrases } from '../services/voice/voice';
import { isVoiceSilent } from '../services/voice/voiceSettings';
import { sameBy, useNews } from './runtime';

let alerts: SpeedAlerts | null = null;

/** The one instance of the app. */
export function speedAlerts(): SpeedAlerts {
  alerts ??= new SpeedAlerts({
    position: getRuntime().position,
    preferences: { getSnapshot: loadSpeedPreferences, subscribe: subscribeSpeedPreferences },
    isUnsure: () => getRuntime().routes.getSnapshot()?.guidance?.state === 'unsure',
    silent: isVoiceSilent,
    note: text => getRuntime().recorder.note(text),
    chime() {
      const { t, language } = appStrings();
      playSpeedWarning(t('speedWarningSpoken'), language);
    },
    sayCamera(slowDown) {
      const { t, language } = appStrings();
      sayPhrases([cameraPhrase(t, slowDown)], language);
    },
    nowMs: Date.now,
  });
  return alerts;
}

/** The warnings, kept going while the screen shows; `isSame` as in `useNews`. */
export function useSpeedAlerts(
  isSame: (before: SpeedAlertsSnapshot, now: SpeedAlertsSnapshot) => boolean = Object.is,
): SpeedAlertsSnapshot {
  const shared = speedAlerts();
  useEffect(() => shared.retain(), [shared]);
  return useNews(shared, isSame);
}

/** The speed for a screen that may show a camera's own limit beside it, and its warnings. */
export function useSpeed({ besideCamera }: { besideCamera: boolean }): SpeedReading {
  const shared = speedAlerts();
  useEffect(() => shared.retain(), [shared]);
  const read = () => {
    const { speed, camera } = shared.getSnapshot();
    return besideCamera ? speedBesideCard(speed, camera) : speed;
  };
  return useNews({ subscribe: shared.subscribe, getSnapshot: read }, isSameReading);
}

const isSameReading = sameBy(({ speedKph, limitKph, over }: SpeedReading) => [speedKph, limitKph, over]);
