/*
 * Judges a scanned device by its name, its services and whether it is remembered, and orders a
 * list of such results. The order of RANKS drives the sorting, so moving an entry there reorders
 * the list.
 */
import { brandOf, NON_ELM_PATTERNS, profileForService } from './profiles';

/** How likely a device is the driver's adapter, best first. */
const RANKS = ['remembered', 'known-profile', 'known-name', 'unknown', 'non-elm'] as const;
export type DeviceRank = (typeof RANKS)[number];

export interface RankResult {
  rank: DeviceRank;
  brandHint?: string;
  profileId?: string;
}

interface RankedDevice {
  rank: DeviceRank;
  rssi?: number;
  name: string | null;
}

/**
 * Below real readings, so devices without a signal value follow the others of their rank.
 */
const NO_SIGNAL_DBM = -999;

export function rankDevice(device: {
  name?: string | null;
  serviceUuids?: string[];
  remembered: boolean;
}): RankResult {
  const name = device.name ?? '';
  const brandHint = brandOf(name);
  const nonElm = brandOf(name, NON_ELM_PATTERNS);
  const profileId = device.serviceUuids?.map(profileForService).find(profile => profile)?.id;
  if (device.remembered) return { rank: 'remembered', brandHint, profileId };
  // Must precede the profile and name checks, which such a device can pass as well.
  if (nonElm) return { rank: 'non-elm', brandHint: nonElm };
  if (profileId) return { rank: 'known-profile', brandHint, profileId };
  if (brandHint) return { rank: 'known-name', brandHint };
  return { rank: 'unknown' };
}

/** By rank, then the stronger signal, then the name. */
export function compareDevices(a: RankedDevice, b: RankedDevice): number {
  // Each zero difference hands over to the next criterion. For -75 against -60 dBm the second
  // gives 15, so the stronger b goes first.
  return (
    RANKS.indexOf(a.rank) - RANKS.indexOf(b.rank) ||
    (b.rssi ?? NO_SIGNAL_DBM) - (a.rssi ?? NO_SIGNAL_DBM) ||
    (a.name ?? '').localeCompare(b.name ?? '')
  );
}
