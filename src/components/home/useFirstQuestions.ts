import { useEffect } from 'react';
import { useHasUsableMap } from '../../config/packStyle';
import { useFocused, useHasScreen, useScreens } from '../../platform/screens';
import { isOnboardingDone, markWakeOffered } from '../../services/settings/preferences';
import { wakeToOffer } from '../../services/vehicle-wake/wakeSetup';

/** Leads to what the app must know before it can show a map, each time the home screen is in front without it. */
export function useFirstQuestions({ isRecording }: { isRecording: boolean }): void {
  const { push } = useScreens();
  const isFocused = useFocused();
  const hasMap = useHasUsableMap();
  const hasOnboarding = useHasScreen('/onboarding');
  useEffect(() => {
    if (!isFocused) return;
    if (hasOnboarding && !isOnboardingDone()) push('/onboarding');
    else if (!hasMap) push('/map-setup');
    else if (hasOnboarding && !isRecording && wakeToOffer()) {
      // First, so that it is offered once whatever comes of it.
      markWakeOffered();
      push('/onboarding', { only: 'wake' });
    }
  }, [isFocused, hasMap, hasOnboarding, isRecording, push]);
}
