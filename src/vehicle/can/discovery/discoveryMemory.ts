import type { KvStore } from '../../../platform/kvStore';
import { getNamed } from '../../../platform/records';
import { type DiscoveryRecord, freshRecord, isDiscoveryRecord, isOutdated } from './survey';

export const CAN_DISCOVERY_KEY = 'vehicleLink.canDiscovery';

/** What the search has learnt of each car, by its VIN. */
export class DiscoveryMemory {
  constructor(private readonly store: KvStore) {}

  of(vin: string | null): DiscoveryRecord {
    const stored = vin === null ? undefined : this.all()[vin];
    return stored && !isOutdated(stored) ? stored : freshRecord();
  }

  /** A car without a VIN leaves nothing. */
  save(vin: string | null, record: DiscoveryRecord): void {
    if (vin !== null) this.store.setJson(CAN_DISCOVERY_KEY, { ...this.all(), [vin]: record });
  }

  /** Keeps only the cars that a speed was found for. */
  forgetNone(): void {
    const found = Object.entries(this.all()).filter(([, record]) => record?.found);
    this.store.setJson(CAN_DISCOVERY_KEY, Object.fromEntries(found));
  }

  private all(): Record<string, DiscoveryRecord | undefined> {
    return getNamed(this.store, CAN_DISCOVERY_KEY, isDiscoveryRecord);
  }
}
