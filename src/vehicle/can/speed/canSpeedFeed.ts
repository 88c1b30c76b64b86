import { Emitter } from '../../../platform/emitter';
import type { CanFrame } from '../../monitor/frames';
import type { SpeedSample } from '../../obd/samples';
import type { CarBus } from '../carBus';
import type { CanProfile, FourWheels } from '../profiles/carProfile';
import { seenIds, speedProfile } from '../profiles/matching';
import { averagerFor, type CanSpeedAverager, type CanSpeedSample, canSpeedReading } from './canSpeedAverager';
import { CarStateDecoder } from './carStateDecoder';
import { FrameRetimer } from './frameRetimer';

export interface CanSpeedFeedDeps {
  bus: CarBus;
  note(text: string): void;
  /** Whether the speed of a car read this way may be used at once; if not, `promote` may follow. Absent: yes. */
  admit?(profile: CanProfile): boolean;
  /** Profiles to try ahead of the makes table. */
  extraProfiles?(): CanProfile[];
  /** False while the bus is listened to for another purpose. */
  active?(): boolean;
}

export type CanWheelSample = CanSpeedSample & { wheelsMps: FourWheels<number> };

interface TimedFrame {
  id: number;
  data: number[];
  tUs: number;
}

/** So many frames tell which car it is. */
const FRAMES_TO_MATCH = 200;
/** After so many frames that fit no car there is nothing left to hope for. */
const FRAMES_TO_GIVE_UP = 3000;

/** Turns the CAN frames of a known car into its speed, ten times a second. */
export class CanSpeedFeed {
  private readonly speeds = new Emitter<[CanSpeedSample]>();
  private readonly samples = new Emitter<[CanWheelSample]>();
  private off: (() => void) | null = null;
  private vin: string | null = null;

  private retimer = new FrameRetimer();
  /** Frames held back until the profile is known. */
  private early: TimedFrame[] = [];
  private gaveUp = false;
  private reading: { decoder: CarStateDecoder; averager: CanSpeedAverager } | null = null;
  private admitted = false;

  constructor(private readonly deps: CanSpeedFeedDeps) {}

  /** How the car is read; null until its frames told. */
  get profile(): CanProfile | null {
    return this.reading?.decoder.profile ?? null;
  }

  start(): void {
    if (this.off) return;
    const offFrames = this.deps.bus.onFrames(frames => this.onFrames(frames));
    const offWindow = this.deps.bus.onWindow(() => this.retimer.break());
    this.off = () => {
      offFrames();
      offWindow();
    };
  }

  stop(): void {
    this.off?.();
    this.off = null;
    this.reset();
  }

  /** Forgets the car: the next frames tell anew which one it is. */
  reset(): void {
    this.retimer = new FrameRetimer();
    this.early = [];
    this.gaveUp = false;
    this.reading = null;
    this.admitted = false;
  }

  /** Every sample, also of a car whose CAN speed is still being checked. */
  onSpeed(listener: (sample: CanSpeedSample) => void): () => void {
    return this.speeds.on(listener);
  }

  /**
   * Admitted samples with wheel speeds. Those of wheels in two messages can come slightly out of order, so their time
   * has to place them.
   */
  onSample(listener: (sample: CanWheelSample) => void): () => void {
    return this.samples.on(listener);
  }

  /** The car's CAN speed has proved right. */
  promote(): void {
    if (!this.profile || this.admitted) return;
    this.admitted = true;
    this.deps.note(canPrimaryNote(this.profile));
  }

  private onFrames(frames: CanFrame[]): void {
    const { bus, active } = this.deps;
    if (active && !active()) return;
    const vin = bus.vin();
    if (vin !== this.vin) {
      this.vin = vin;
      this.reset();
    }
    if (this.gaveUp) return;
    const timed = frames.map(({ id, data, rxUs }) => ({ id, data, tUs: this.retimer.retime(id, rxUs) }));
    for (const frame of this.reading ? timed : this.matchEarly(timed)) this.decode(frame);
  }

  /** Gives the frames held back as soon as they tell the profile. */
  private matchEarly(frames: TimedFrame[]): TimedFrame[] {
    this.early.push(...frames);
    const { early } = this;
    if (early.length < FRAMES_TO_MATCH) return [];
    const { bus, admit, extraProfiles, note } = this.deps;
    const listened = bus.listened();
    const profile = speedProfile({
      seen: seenIds(early),
      vin: this.vin,
      listened: listened && new Set(listened),
      extra: extraProfiles?.(),
    });
    if (!profile) {
      if (early.length < FRAMES_TO_GIVE_UP) return [];
      this.gaveUp = true;
      this.early = [];
      note('can primary: no car profile with a wheel or speed message for the ids heard, OBD speed stays');
      return [];
    }
    this.early = [];
    this.reading = { decoder: new CarStateDecoder(profile), averager: averagerFor(profile) };
    if (!admit || admit(profile)) this.promote();
    return early;
  }

  private decode({ id, data, tUs }: TimedFrame): void {
    if (!this.reading) return;
    const { decoder, averager } = this.reading;
    for (const reading of decoder.push(tUs, id, data)) {
      for (const sample of averager.push(reading)) this.deliver(sample);
    }
  }

  private deliver(sample: CanSpeedSample): void {
    this.speeds.emit(sample);
    if (!this.admitted) return;
    this.deps.bus.push(toSpeedSample(sample));
    if (hasWheels(sample)) this.samples.emit(sample);
  }
}

export function toSpeedSample(sample: CanSpeedSample): SpeedSample {
  const { tUs, noGear } = sample;
  const { speedMps, rawKph } = canSpeedReading(sample);
  return { txUs: tUs, rxUs: tUs, tUs, speedMps, raw: rawKph, source: 'can', ...(noGear && { noGear }) };
}

export function canPrimaryNote({ key, wheels }: CanProfile): string {
  const limits = wheels ? '' : ' (its speed message: no wheel speeds)';
  return `can primary: speed from the wheels, profile ${key}${limits}`;
}

function hasWheels(sample: CanSpeedSample): sample is CanWheelSample {
  return sample.wheelsMps !== null;
}
