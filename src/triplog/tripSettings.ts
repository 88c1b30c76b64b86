/*
 * Holds the trip settings in minutes and turns them into the microseconds that the trip detector
 * counts in. TripRecorder loads them once when it is built, and makes a new detector config from
 * them then and after each update.
 */
import type { KvStore } from '../platform/kvStore';
import { getRecord, isNumber } from '../platform/records';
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
  const { parkedTimeoutMin, linkTimeoutMin, lingerMin, storageLimitGb } = DEFAULT_TRIP_SETTINGS;
  return getRecord<TripSettings>(store, SETTINGS_KEY, {
    parkedTimeoutMin: [isAmount, parkedTimeoutMin],
    linkTimeoutMin: [isAmount, linkTimeoutMin],
    lingerMin: [isAmount, lingerMin],
    // Trips are deleted by it.
    storageLimitGb: [isAmount, storageLimitGb],
  });
}

/**
 * Zero, negative numbers and NaN all fail the comparison, so a stored 0 is no amount.
 */
const isAmount = (value: unknown) => isNumber(value) && (value as number) > 0;

/**
 * The spread comes first, so the three times replace their defaults and the rest stays: 5 minutes
 * become 300,000,000 µs. The storage limit is no matter of the detector.
 */
export function detectorConfig({ parkedTimeoutMin, linkTimeoutMin, lingerMin }: TripSettings): TripConfig {
  return {
    ...DEFAULT_TRIP_CONFIG,
    parkedTimeoutUs: parkedTimeoutMin * US_PER_MIN,
    linkTimeoutUs: linkTimeoutMin * US_PER_MIN,
    lingerUs: lingerMin * US_PER_MIN,
  };
}
