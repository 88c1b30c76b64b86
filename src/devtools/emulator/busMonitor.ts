import { hex } from '../../vehicle/hex';
import { type AdapterSettings, passes } from './adapterSettings';
import type { BroadcastMessage, EmulatorProfile } from './emulatorProfiles';

/** The current bytes of a message, or null to send the message's own. */
export type BroadcastSource = (id: number) => number[] | null;

/** After a longer pause of the app the car has not driven on all the while, nor sent anything. */
export const LONGEST_PAUSE_S = 5;

/** What the emulated car sends on its CAN bus, and what the adapter's monitor prints of it. */
export class BusMonitor {
  source: BroadcastSource | null = null;

  private readonly messages: BroadcastMessage[];
  private startUs = 0;
  private askedUs = 0;
  /** Per message, the periods accounted for since the start. */
  private sent: number[] = [];

  constructor(
    profile: EmulatorProfile,
    private readonly settings: AdapterSettings,
    private readonly hasPower: () => boolean,
  ) {
    this.messages = profile.broadcast ?? [];
  }

  start(nowUs: number): void {
    this.startUs = nowUs;
    this.askedUs = nowUs;
    this.sent = this.messages.map(() => 0);
  }

  /** The lines that came due; a late call catches up with the missed periods. */
  dueLines(nowUs: number): string[] {
    this.startUs += Math.max(0, nowUs - this.askedUs - LONGEST_PAUSE_S * 1e6);
    this.askedUs = nowUs;
    const lines: string[] = [];
    this.messages.forEach((message, i) => {
      const due = Math.floor((nowUs - this.startUs) / (message.periodMs * 1000));
      const heard = this.isHeard(message.id, true);
      for (; this.sent[i] < due; this.sent[i]++) if (heard) lines.push(this.line(message));
    });
    return lines;
  }

  receives(id: number): boolean {
    const { receiveFilter } = this.settings;
    return !receiveFilter || passes(id, receiveFilter);
  }

  /** `monitorAll`: without pass filters everything gets through. */
  isHeard(id: number, monitorAll = false): boolean {
    if (!this.hasPower() || !this.receives(id)) return false;
    const { passFilters } = this.settings;
    if (passFilters.length === 0) return monitorAll;
    return passFilters.some(filter => passes(id, filter));
  }

  /** The lines of the messages that the pass filters name. */
  filteredLines(): string[] {
    return this.messages.filter(({ id }) => this.isHeard(id)).map(message => this.line(message));
  }

  line(message: BroadcastMessage): string {
    const { headers, spaces } = this.settings;
    const data = (this.source?.(message.id) ?? message.data).map(byte => hex(byte, 2));
    return [...(headers ? [hex(message.id, 3)] : []), ...data].join(spaces ? ' ' : '');
  }
}
