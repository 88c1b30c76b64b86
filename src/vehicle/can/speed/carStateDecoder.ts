import type { CanProfile, FourWheels, Reader } from '../profiles/carProfile';
import type { Gear } from '../profiles/mapping';

export type CarStateReading =
  /** m/s, negative for a wheel that rolls backwards. */
  | { q: 'wheels'; tUs: number; v: FourWheels<number> }
  /** m/s. */
  | { q: 'speed'; tUs: number; v: number }
  | { q: 'steer'; tUs: number; deg: number }
  | { q: 'yaw'; tUs: number; radps: number }
  | { q: 'gear'; tUs: number; gear: Gear | null; raw: number }
  | { q: 'brake'; tUs: number; on: boolean };

/** A wheel's speed or direction older than this is no longer used. */
const WHEEL_STALE_US = 200_000;
/** A field stands in only when every preferred one has been silent for longer. */
const PREFERRED_US = 1_000_000;
const BRAKE_HOLDS_US = 1_000_000;

interface WheelState {
  speedMps: number;
  tUs: number;
  dir: 1 | -1;
  dirUs: number;
}

/** Null: the frame tells nothing new by itself. */
type Handler = (tUs: number, data: ArrayLike<number>, length: number) => CarStateReading | null;

/** Reads the frames of one car through its profile. */
export class CarStateDecoder {
  private readonly handlers = new Map<number, Handler[]>();
  private readonly wheels: WheelState[] = [];
  private readonly wheelIds = new Set<number>();

  constructor(readonly profile: CanProfile) {
    this.readWheels();
    this.readFirst(profile.speed, (tUs, v) => (Number.isNaN(v) ? null : { q: 'speed', tUs, v }));
    this.readFirst(profile.steer, (tUs, deg) => (Number.isNaN(deg) ? null : { q: 'steer', tUs, deg }));
    this.readFirst(profile.yaw, (tUs, radps) => (Number.isNaN(radps) ? null : { q: 'yaw', tUs, radps }));
    this.readFirst(profile.gear, (tUs, { raw, gear }) =>
      Number.isNaN(raw) ? null : { q: 'gear', tUs, gear, raw },
    );
    this.readBrakes();
  }

  /** The CAN ids that the decoder reads. */
  get ids(): number[] {
    return [...this.handlers.keys()];
  }

  push(tUs: number, id: number, data: ArrayLike<number>, length = data.length): CarStateReading[] {
    const readings: CarStateReading[] = [];
    for (const handle of this.handlers.get(id) ?? []) {
      const reading = handle(tUs, data, length);
      if (reading) readings.push(reading);
    }
    const isFresh = ({ tUs: wheelUs }: WheelState) => tUs - wheelUs <= WHEEL_STALE_US;
    if (this.wheelIds.has(id) && this.wheels.every(isFresh)) {
      const v = this.wheels.map(({ speedMps, dir, dirUs }) =>
        tUs - dirUs <= WHEEL_STALE_US ? speedMps * dir : speedMps,
      );
      readings.push({ q: 'wheels', tUs, v: v as FourWheels<number> });
    }
    return readings;
  }

  private on(id: number, handler: Handler): void {
    const handlers = this.handlers.get(id);
    if (handlers) handlers.push(handler);
    else this.handlers.set(id, [handler]);
  }

  private readWheels(): void {
    for (const { id, read, dir } of this.profile.wheels ?? []) {
      const wheel: WheelState = { speedMps: Number.NaN, tUs: -Infinity, dir: 1, dirUs: -Infinity };
      this.wheels.push(wheel);
      this.wheelIds.add(id);
      this.on(id, (tUs, data, length) => {
        const speedMps = read(data, length);
        if (!Number.isNaN(speedMps)) Object.assign(wheel, { speedMps, tUs });
        return null;
      });
      if (!dir) continue;
      this.on(dir.id, (tUs, data, length) => {
        wheel.dir = dir.read(data, length);
        wheel.dirUs = tUs;
        return null;
      });
    }
  }

  /** Reads the first of the fields that was heard lately. */
  private readFirst<T>(readers: Reader<T>[], toReading: (tUs: number, value: T) => CarStateReading | null) {
    const heardUs = readers.map(() => -Infinity);
    readers.forEach(({ id, read }, i) => {
      this.on(id, (tUs, data, length) => {
        heardUs[i] = tUs;
        for (let k = 0; k < i; k++) if (tUs - heardUs[k] <= PREFERRED_US) return null;
        return toReading(tUs, read(data, length));
      });
    });
  }

  /** The car brakes while any of the fields says so. */
  private readBrakes(): void {
    const lastOnUs = this.profile.brake.map(() => -Infinity);
    this.profile.brake.forEach(({ id, read }, i) => {
      this.on(id, (tUs, data, length) => {
        const isOn = read(data, length);
        if (isOn === null) return null;
        lastOnUs[i] = isOn ? tUs : -Infinity;
        return { q: 'brake', tUs, on: lastOnUs.some(onUs => tUs - onUs <= BRAKE_HOLDS_US) };
      });
    });
  }
}

export function gearSign(gear: Gear | null): 1 | -1 {
  return gear === 'R' ? -1 : 1;
}
