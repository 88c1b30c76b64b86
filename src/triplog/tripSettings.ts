import type { KvStore } from '../platform/kvStore';
import { DEFAULT_TRIP_CONFIG, type TripConfig } from './tripDetector';

export interface TripSettings {
  parkedTimeoutMin: number;
  linkTimeoutMin: number;
  lingerMin: number;
  /** For all trip files together, in 1,000,000,000 bytes. */
  storageLimitGb: number;
}

export const SETTINGS_KEY = 'trips.settings';

const US_PER_MIN = 60_000_000;

export const DEFAULT_TRIP_SETTINGS: TripSettings = {
  parkedTimeoutMin: DEFAULT_TRIP_CONFIG.parkedTimeoutUs / US_PER_MIN,
  linkTimeoutMin: DEFAULT_TRIP_CONFIG.linkTimeoutUs / US_PER_MIN,
  lingerMin: DEFAULT_TRIP_CONFIG.lingerUs / US_PER_MIN,
  storageLimitGb: 1,
};

export function loadTripSettings(store: KvStore): TripSettings {
  const stored = store.getJson<Partial<TripSettings>>(SETTINGS_KEY) ?? {};
  const settings = { ...DEFAULT_TRIP_SETTINGS };
  for (const key of Object.keys(settings) as (keyof TripSettings)[])
    settings[key] = stored[key] ?? settings[key];
  return settings;
}

export function detectorConfig({ parkedTimeoutMin, linkTimeoutMin, lingerMin }: TripSettings): TripConfig {
  return {
    ...DEFAULT_TRIP_CONFIG,
    parkedTimeoutUs: parkedTimeoutMin * US_PER_MIN,
    linkTimeoutUs: linkTimeoutMin * US_PER_MIN,
    lingerUs: lingerMin * US_PER_MIN,
  };
}
