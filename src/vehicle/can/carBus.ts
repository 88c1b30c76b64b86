import { isEmulated } from '../link/linkSnapshot';
import type { VehicleLinkCore } from '../link/vehicleLinkCore';
import type { CanSurvey } from '../monitor/collector';
import type { CanFrame, CanWindow } from '../monitor/frames';
import type { IdSlice } from '../monitor/idSlice';
import { MOVING_KPH, type SpeedSample } from '../obd/samples';

/** The connected car as the services of this folder see it: its identity, its CAN bus, and its speed over OBD. */
export interface CarBus {
  vin(): string | null;
  /** The car has told no VIN, and is taken for one that answers alike. */
  isAssumed(): boolean;
  /** How the car answers over OBD, as the adapter names it; empty when it does not tell. */
  protocol(): string;
  /** The adapter belongs to the developer tools. */
  emulated(): boolean;
  engineRunning(): boolean;
  /** Whether the car moves by the last speed of either source. */
  moving(): boolean;
  /** Polling, with an adapter that can listen between the polls. */
  canListen(): boolean;
  /** CAN frames per second that the way to the phone carries. */
  capacity(): number;

  onFrames(listener: (frames: CanFrame[]) => void): () => void;
  onWindow(listener: (window: CanWindow) => void): () => void;
  onSpeed(listener: (sample: SpeedSample) => void): () => void;

  /** The ids listened to between polls. */
  listened(): number[] | null;
  listen(ids: number[] | null): void;
  /** Listens to one block of ids with nothing else going on. */
  survey(slice: IdSlice, durationMs: number): Promise<CanSurvey>;
  /** Whether CAN speed may stand in for OBD speed. */
  setTrusted(trusted: boolean): void;
  push(sample: SpeedSample): void;
}

const SPEED_FRESH_US = 2_000_000;

export function carBusOf(link: VehicleLinkCore, nowUs: () => number): CarBus {
  let listened: number[] | null = null;
  return {
    vin: () => link.getSnapshot().vehicle?.vin ?? null,
    isAssumed: () => link.getSnapshot().vehicle?.vinSource === 'remembered',
    protocol: () => link.getSnapshot().vehicle?.protocol ?? '',
    emulated: () => isEmulated(link.getSnapshot()),
    engineRunning: () => link.getSnapshot().engine === 'engine-running',
    moving() {
      const { lastSpeed } = link.getSnapshot();
      if (!lastSpeed || nowUs() - lastSpeed.rxUs > SPEED_FRESH_US) return false;
      return Math.abs(lastSpeed.raw) >= MOVING_KPH;
    },
    canListen() {
      const snapshot = link.getSnapshot();
      return snapshot.link === 'polling' && snapshot.canOff === null;
    },
    capacity: () => linkCapacity(link.getSnapshot().adapter?.transport ?? null),
    onFrames: listener => link.onCanFrames(listener),
    onWindow: listener => link.onCanWindow(listener),
    onSpeed: listener => link.onSpeed(listener),
    listened: () => listened,
    listen(ids) {
      listened = ids;
      link.setCanShadow(ids);
    },
    survey: (slice, durationMs) => link.monitorCan({ ids: null, durationMs, slice }),
    setTrusted: trusted => link.setCanTrusted(trusted),
    push: sample => link.pushCanSpeed(sample),
  };
}

/** Bluetooth Low Energy is the narrowest way. */
export function linkCapacity(transport: string | null): number {
  return transport === 'ble' ? 150 : 400;
}
