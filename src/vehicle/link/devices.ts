/*
 * Merges the remembered adapters with the devices that searches report, ranks them and publishes
 * the result as `devices` in the feed's snapshot. Each batch from the discovery goes into a map by
 * id, then the whole list is rebuilt, so a device heard again replaces its older entry. Nothing
 * here watches the memory: whoever changes it has to call `refresh` afterwards.
 */
import type { Discovery, ScannedDevice, SearchOptions } from '../adapters/discovery';
import { compareDevices, rankDevice } from '../adapters/ranking';
import type { LinkFeed } from './feed';
import type { LinkDevice } from './linkSnapshot';
import type { LinkMemory } from './memory';

export interface DeviceIdentity {
  id: string;
  transport: string;
  name: string | null;
}

/** The ranked list of adapters: the remembered ones and what searches have found. */
export class DeviceList {
  /** Kept across searches. */
  private readonly scanned = new Map<string, ScannedDevice>();
  /** A search that was stopped may still report its end. */
  private run = 0;

  constructor(
    private readonly discovery: Discovery,
    private readonly feed: LinkFeed,
    private readonly memory: LinkMemory,
  ) {
    this.refresh();
  }

  search(options?: SearchOptions): void {
    if (this.feed.snapshot.discovering) return;
    this.feed.update({ discovering: true });
    const run = ++this.run;
    this.discovery.start(
      devices => {
        for (const device of devices) this.scanned.set(device.id, device);
        this.refresh();
      },
      () => {
        // The first search is run 1, stopping it makes 2 and the next search is 3, so a late end
        // of run 1 cannot mark run 3 as finished.
        if (run === this.run && this.feed.snapshot.discovering) this.feed.update({ discovering: false });
      },
      options,
    );
  }

  stopSearch(): void {
    if (!this.feed.snapshot.discovering) return;
    // Counted up before `stop`, so that an end reported from within that call is already outdated.
    this.run++;
    this.discovery.stop();
    this.feed.update({ discovering: false });
  }

  find(id: string): DeviceIdentity | undefined {
    const device = this.scanned.get(id) ?? this.memory.adapter(id);
    return device && { id, transport: device.transport, name: device.name };
  }

  /** The ids of the accessories that are there now, without any search. */
  presentAccessories(): string[] {
    return this.discovery.mfiPresent?.() ?? [];
  }

  isAllowed(id: string): boolean {
    return this.discovery.isAllowed?.(id) ?? true;
  }

  refresh(): void {
    const remembered = this.memory.adapters();
    const rememberedIds = new Set(remembered.map(({ id }) => id));
    const devices: LinkDevice[] = remembered.map(({ id, transport, name: storedName }) => {
      const scan = this.scanned.get(id);
      // A scan wins even when it heard no name: stored "OBDII" and scanned null give null, which
      // `??` would turn back into "OBDII".
      const name = scan ? scan.name : storedName;
      const rank = rankDevice({ name, serviceUuids: scan?.serviceUuids, remembered: true });
      return { id, transport, name, rssi: scan?.rssi, lastSeenUs: scan?.lastSeenUs ?? 0, ...rank };
    });
    for (const { id, transport, name, rssi, lastSeenUs, serviceUuids } of this.scanned.values()) {
      // Already listed above, with its scan data merged in.
      if (rememberedIds.has(id)) continue;
      const rank = rankDevice({ name, serviceUuids, remembered: false });
      devices.push({ id, transport, name, rssi, lastSeenUs, ...rank });
    }
    this.feed.update({ devices: devices.sort(compareDevices) });
  }
}
