import type { KvStore } from '../../platform/kvStore';
import { getNamed, isListOf, isNumber, isRecordOf, isText } from '../../platform/records';
import { hex } from '../hex';
import type { CanFrame, CanWindow } from '../monitor/frames';
import type { CarBus } from './carBus';
import { type CanProfile, navigationIds } from './profiles/carProfile';
import { makeForVin } from './profiles/makes';
import { allProfiles, seenIds, speedProfile } from './profiles/matching';

export const CAN_AUTO_IDS_KEY = 'vehicleLink.canAutoIds';
export const CAN_AUTO_NONE_KEY = 'vehicleLink.canAutoNone';

export type CanAutoIdsStatus =
  | { state: 'off' }
  | { state: 'no-vin' }
  | { state: 'unknown-make' }
  /** Listening to some ids that cars of the make send. */
  | { state: 'probing'; ids: number[] }
  | { state: 'chosen'; ids: number[]; profile: string }
  /** None of the make's ids is heard. */
  | { state: 'none'; heard: 0 };

export interface CanAutoIdsDeps {
  bus: CarBus;
  store: KvStore;
  note(text: string): void;
  onStatus?(status: CanAutoIdsStatus): void;
}

/** The drives on which a car let none of its make's ids be heard. */
interface SilentCar {
  /** The ids that were tried: with new ones in the makes table the count starts anew. */
  candidates: string;
  drives: number;
}

const USABLE = {
  [CAN_AUTO_IDS_KEY]: isListOf(isNumber),
  [CAN_AUTO_NONE_KEY]: isRecordOf({ candidates: isText, drives: isNumber }),
};

const BATCH = 8;
const SPAN_TO_MATCH_US = 2_000_000;
const SILENCE_US = 3_000_000;
const MAX_SILENT_DRIVES = 2;

/** Chooses the CAN ids to listen to, by the make that the VIN tells and what is then heard. */
export class CanAutoIds {
  private current: CanAutoIdsStatus = { state: 'off' };
  private off: (() => void)[] = [];
  /** Undefined until the car was looked at for the first time. */
  private vin: string | null | undefined;
  /** The ids still to try, those listened to now first. */
  private batches: number[][] = [];
  private heard: CanFrame[] = [];
  private silentUs = 0;
  private movedInSilence = false;

  constructor(private readonly deps: CanAutoIdsDeps) {}

  get status(): CanAutoIdsStatus {
    return this.current;
  }

  start(): void {
    if (this.off.length > 0) return;
    const { bus } = this.deps;
    this.off = [bus.onFrames(frames => this.onFrames(frames)), bus.onWindow(window => this.onWindow(window))];
    this.vin = undefined;
    this.refresh();
  }

  /** Leaves the link listening as it does. */
  stop(): void {
    for (const off of this.off) off();
    this.off = [];
    this.batches = [];
    this.heard = [];
    this.enter({ state: 'off' });
  }

  /** To be called whenever the connected car may have changed. */
  refresh(): void {
    const { bus, note } = this.deps;
    const vin = bus.vin();
    if (this.off.length === 0 || vin === this.vin) return;
    this.vin = vin;
    this.batches = [];
    this.heard = [];
    this.movedInSilence = false;
    if (vin === null) {
      this.enter({ state: 'no-vin' }, null);
      return;
    }
    const candidates = candidateIds(vin);
    if (candidates.length === 0) {
      note("can auto: the VIN's make has no CAN profile, the shadow stays off");
      this.enter({ state: 'unknown-make' }, null);
      return;
    }
    const drives = bus.emulated() ? 0 : this.silentDrives(vin);
    if (drives >= MAX_SILENT_DRIVES) {
      note(`can auto: none of the make's ids heard on ${drives} drives of this car, OBD only`);
      this.enter({ state: 'none', heard: 0 }, null);
      return;
    }
    const known = this.stored<number[]>(CAN_AUTO_IDS_KEY)[vin] ?? [];
    const others = candidates.filter(id => !known.includes(id));
    if (known.length > 0) this.batches.push(known);
    for (let i = 0; i < others.length; i += BATCH) this.batches.push(others.slice(i, i + BATCH));
    this.probe();
  }

  /** Tries the cars anew that let nothing be heard. */
  forgetNone(): void {
    this.deps.store.setJson(CAN_AUTO_NONE_KEY, {});
  }

  /** Listens to the first batch that is left. */
  private probe(): void {
    this.heard = [];
    this.silentUs = 0;
    const [ids] = this.batches;
    if (ids) {
      this.enter({ state: 'probing', ids }, ids);
      return;
    }
    this.countSilence();
    this.enter({ state: 'none', heard: 0 }, null);
  }

  private countSilence(): void {
    const { bus, note } = this.deps;
    const { vin } = this;
    if (!vin) return;
    const ids = "can auto: none of the make's wheel-speed ids heard";
    if (!this.movedInSilence) {
      note(`${ids} while the car stood, the monitor stays off (not counted)`);
    } else if (bus.emulated()) {
      note(`${ids}, the monitor stays off (not counted: an emulated adapter)`);
    } else {
      const drives = this.silentDrives(vin) + 1;
      const silent: SilentCar = { candidates: candidatesText(vin), drives };
      this.remember(CAN_AUTO_NONE_KEY, vin, silent);
      note(`${ids} (drive ${drives} of ${MAX_SILENT_DRIVES} before OBD only), the monitor stays off`);
    }
  }

  private onFrames(frames: CanFrame[]): void {
    if (this.current.state !== 'probing') return;
    const { ids } = this.current;
    for (const frame of frames) {
      if (!ids.includes(frame.id)) continue;
      this.heard.push(frame);
      if (frame.rxUs - this.heard[0].rxUs < SPAN_TO_MATCH_US) continue;
      this.match(ids);
      return;
    }
  }

  private match(batch: number[]): void {
    const { vin, heard } = this;
    const profile = speedProfile({ seen: seenIds(heard), vin: vin ?? null, listened: new Set(batch) });
    this.batches.shift();
    if (!profile || !vin) {
      this.probe();
      return;
    }
    const ids = navigationIds(profile);
    this.batches = [];
    this.heard = [];
    this.remember(CAN_AUTO_NONE_KEY, vin, undefined);
    this.remember(CAN_AUTO_IDS_KEY, vin, ids);
    this.deps.note(`can auto: ${profile.key}, ids ${idTexts(ids)}`);
    const isListening = ids.length === batch.length && ids.every(id => batch.includes(id));
    this.enter({ state: 'chosen', ids, profile: profile.key }, isListening ? undefined : ids);
  }

  private onWindow({ startUs, endUs }: CanWindow): void {
    if (this.current.state !== 'probing' || this.heard.length > 0) return;
    this.silentUs += endUs - startUs;
    this.movedInSilence ||= this.deps.bus.moving();
    if (this.silentUs < SILENCE_US) return;
    const seconds = (this.silentUs / 1_000_000).toFixed(1);
    this.deps.note(`can auto: nothing of ${idTexts(this.current.ids)} heard in ${seconds} s of listening`);
    this.batches.shift();
    this.probe();
  }

  /** `ids`: what to listen to from now on; absent: as before. */
  private enter(status: CanAutoIdsStatus, ids?: number[] | null): void {
    // The link answers at once, and the discovery then looks at this status.
    this.current = status;
    if (ids !== undefined) this.deps.bus.listen(ids);
    this.deps.onStatus?.(status);
  }

  private silentDrives(vin: string): number {
    const silent = this.stored<SilentCar>(CAN_AUTO_NONE_KEY)[vin];
    return silent?.candidates === candidatesText(vin) ? silent.drives : 0;
  }

  private stored<T>(key: keyof typeof USABLE): Record<string, T | undefined> {
    return getNamed(this.deps.store, key, USABLE[key]);
  }

  private remember(key: keyof typeof USABLE, vin: string, value: unknown): void {
    const { [vin]: known, ...others } = this.stored(key);
    if (value !== undefined) this.deps.store.setJson(key, { ...others, [vin]: value });
    else if (known !== undefined) this.deps.store.setJson(key, others);
  }
}

/** The ids that navigation needs of any profile of the VIN's make. */
export function candidateIds(vin: string | null): number[] {
  const make = makeForVin(vin);
  if (make === null) return [];
  const profiles = allProfiles().filter(profile => profile.make === make);
  return [...new Set(profiles.flatMap(navigationIds))];
}

/** The fewer ids to listen to after the adapter's buffer ran over; null when nothing can be left out. */
export function idsAfterBufferFull(listened: number[] | null, profile: CanProfile | null): number[] | null {
  if (!listened || !profile) return null;
  const needed = navigationIds(profile);
  return listened.every(id => needed.includes(id)) ? null : needed;
}

function candidatesText(vin: string): string {
  return candidateIds(vin)
    .sort((a, b) => a - b)
    .join(',');
}

export function idTexts(ids: number[]): string {
  return ids.map(id => hex(id)).join(' ');
}
