import { jsonRecord, storedValue } from '../platform/observable';
import type { Buildings3d } from './mapBuildings';

export interface MapPreferences {
  buildings3d: Buildings3d;
}

const CHOICES: Buildings3d[] = ['on', 'phone', 'off'];

const preferences = storedValue(
  'map.preferences',
  jsonRecord<MapPreferences>({ buildings3d: 'on' }, { buildings3d: value => CHOICES.includes(value) }),
);

export const {
  get: loadMapPreferences,
  subscribe: subscribeMapPreferences,
  useValue: useMapPreferences,
} = preferences;

export function saveMapPreferences(change: Partial<MapPreferences>): void {
  preferences.set({ ...preferences.get(), ...change });
}
