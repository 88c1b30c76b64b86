import { type ColorScheme, getColorScheme, setColorScheme } from '../../platform/display';
import { Emitter, type Unsubscribe } from '../../platform/emitter';
import { getText, setText } from '../../platform/keyValue';
import { storedValue, word } from '../../platform/observable';

export type AppearancePreference = 'system' | ColorScheme;

/** The phone's own scheme as the app started. This file must load before anything applies the preference. */
export const launchSystemScheme: ColorScheme = getColorScheme() === 'dark' ? 'dark' : 'light';

const appearance = storedValue<AppearancePreference>(
  'appearance-preference',
  word('system', 'light', 'dark'),
);

export const loadAppearance = appearance.get;

export function applyAppearance(preference: AppearancePreference): void {
  setColorScheme(preference === 'system' ? null : preference);
}

/** The screens change even when the choice can't be stored. */
export function setAppearance(preference: AppearancePreference): void {
  applyAppearance(preference);
  appearance.set(preference);
}

/**
 * Something that happens once. Without a readable store it is as good as `unreadable` says; where the disk has no room for
 * it, it holds until the app ends.
 */
export function flag(key: string, unreadable: boolean) {
  let isUnstored = false;
  return {
    isSet(): boolean {
      try {
        return isUnstored || getText(key) === '1';
      } catch {
        return unreadable;
      }
    },
    set(): void {
      try {
        setText(key, '1');
      } catch (error) {
        isUnstored = true;
        console.warn(`${key} is not stored`, error);
      }
    },
  };
}

// Better no question at all than the same one at every start.
export const { isSet: isOnboardingDone, set: markOnboardingDone } = flag('onboarding-done', true);
export const { isSet: isWakeOffered, set: markWakeOffered } = flag('wake-offered', true);
export const { isSet: isLocationAlwaysAsked, set: markLocationAlwaysAsked } = flag(
  'location-always-asked',
  false,
);

/** Whether a map has come by itself, which it does to newcomers alone. */
export const { isSet: isFirstMapBrought, set: markFirstMapBrought } = flag('first-map-brought', true);

const developer = flag('developer-unlocked', false);
const unlocked = new Emitter();

export const isDeveloperUnlocked = developer.isSet;

export function unlockDeveloper(): void {
  developer.set();
  unlocked.emit();
}

export function subscribeDeveloperUnlocked(listener: () => void): Unsubscribe {
  return unlocked.on(listener);
}
