import { jsonRecord, storedValue } from '../../platform/observable';
import { DEFAULT_SPEED_MARGIN_KPH, SPEED_MARGINS_KPH, type SpeedPreferences } from './speedMargins';

const current = jsonRecord<SpeedPreferences>(
  { limitChime: true, cameras: true, marginKph: DEFAULT_SPEED_MARGIN_KPH },
  { marginKph: margin => SPEED_MARGINS_KPH.includes(margin) },
);

const preferences = storedValue<SpeedPreferences>('speed.preferences', {
  ...current,
  read(text) {
    const stored = JSON.parse(text);
    // Older builds called the chime so.
    const limitChime = stored.limitChime ?? stored.showLimit;
    return current.read(JSON.stringify({ ...stored, limitChime }));
  },
});

export const {
  get: loadSpeedPreferences,
  subscribe: subscribeSpeedPreferences,
  useValue: useSpeedPreferences,
} = preferences;

export function saveSpeedPreferences(change: Partial<SpeedPreferences>): void {
  preferences.set({ ...preferences.get(), ...change });
}
