/*
 * Feeds wheel frames and phone motion to a `WheelOrderFinder` until it can tell which field is
 * which wheel. `refresh` decides whether there is anything to learn for the present car and
 * message, and takes up stored sums. Frames pass the retimer and averager, motion passes the IMU
 * processor, and both meet in the finder. Each time that fills a stretch, the sums are stored and
 * a verdict is sought. A verdict ends the learning and is handed to `decided`.
 */
import { ImuProcessor, type ImuSample } from '../../../nav/mapmatch/imu';
import type { KvStore } from '../../../platform/kvStore';
import { getNamed, isListOf, isNumber, isRecordOf, isText } from '../../../platform/records';
import { hex } from '../../hex';
import type { CanFrame } from '../../monitor/frames';
import type { CarBus } from '../carBus';
import type { FourWheels } from '../profiles/carProfile';
import {
  type FoundSpeed,
  fieldKeys,
  fieldSpeeds,
  foundKey,
  speedKey,
  wheelOrder,
} from '../profiles/foundSpeed';
import { CanSpeedAverager } from '../speed/canSpeedAverager';
import { FrameRetimer } from '../speed/frameRetimer';
import { WheelOrderFinder, type WheelOrderSums, type WheelOrderVerdict } from './wheelOrderFinder';

/**
 * Holds one record of progress by VIN, so several cars can be half learnt at once.
 */
export const CAN_WHEEL_ORDER_KEY = 'vehicleLink.canWheelOrder';

export interface CanWheelOrderDeps {
  bus: CarBus;
  /** The speed message found for this car. */
  find(): FoundSpeed | null;
  /**
   * Returns the function that ends the subscription; `stop` relies on it.
   */
  onImu(listener: (rows: ImuSample[]) => void): () => void;
  /**
   * Called for a refusal too, with `order` null. `seconds` counts full stretches, those of earlier
   * drives included.
   */
  decided(found: FoundSpeed, verdict: WheelOrderVerdict, seconds: number): void;
  store: KvStore;
  note(text: string): void;
}

/** What is remembered of a car whose wheels are being learnt. */
interface WheelOrderProgress {
  /** Names the speed message. */
  key: string;
  sums: WheelOrderSums;
  /** Why its fields are not the four wheels. */
  notWheels?: string;
}

const isProgress = isRecordOf({
  key: isText,
  sums: isRecordOf({
    n: isNumber,
    xx: isListOf(isNumber),
    xd: isListOf(isListOf(isNumber)),
    dd: isListOf(isNumber),
    leftRad: isNumber,
    rightRad: isNumber,
  }),
});

/**
 * Belongs to one car and one speed message. Its parts are built together and dropped together, so
 * readings of two cars or messages never mix.
 */
interface Learning {
  vin: string;
  found: FoundSpeed;
  key: string;
  finder: WheelOrderFinder;
  speeds: ReturnType<typeof fieldSpeeds>;
  averager: CanSpeedAverager;
  retimer: FrameRetimer;
  imu: ImuProcessor;
}

/**
 * Must match the finder's stretch of 50 samples of 100 ms; otherwise the minutes in the notes and
 * the seconds given to `decided` are wrong.
 */
const STRETCH_S = 5;

/** Learns on the road which field of a found speed message is which wheel, for as many drives as it takes. */
export class CanWheelOrder {
  /**
   * Empty means stopped, which `start` and `refresh` both go by.
   */
  private off: (() => void)[] = [];
  private learning: Learning | null = null;

  constructor(private readonly deps: CanWheelOrderDeps) {}

  /** Otherwise frames and motion tell it nothing. */
  get isLearning(): boolean {
    return this.learning !== null;
  }

  start(): void {
    if (this.off.length > 0) return;
    const { bus, onImu } = this.deps;
    this.off = [
      bus.onFrames(frames => this.learn(learning => addFrames(learning, frames))),
      bus.onWindow(() => this.learning?.retimer.break()),
      onImu(rows => this.learn(learning => addMotion(learning, rows))),
    ];
    // Comes after `off` is filled, as `refresh` does nothing while it is empty.
    this.refresh();
  }

  /**
   * Loses at most the stretch begun; the full ones were stored as they ended.
   */
  stop(): void {
    for (const off of this.off) off();
    this.off = [];
    this.learning = null;
  }

  /** To be called whenever the car's speed message may have changed. */
  refresh(): void {
    if (this.off.length === 0) return;
    const vin = this.deps.bus.vin();
    const found = this.deps.find();
    const isWanted = vin !== null && found?.fields.length === 4 && !wheelOrder(found);
    const key = isWanted ? speedKey(foundKey(found)) : null;
    // Same car and same message: carry on, so that frequent calls don't throw away the stretch
    // begun.
    if (this.learning && this.learning.vin === vin && this.learning.key === key) return;
    this.learning = null;
    if (!isWanted || key === null) return;

    const stored = this.stored()[vin];
    // Sums learnt from another message say nothing about these fields, so they are passed over,
    // and the next full stretch overwrites them.
    const progress = stored?.key === key ? stored : null;
    if (progress?.notWheels !== undefined) return;
    this.learning = {
      vin,
      found,
      key,
      finder: new WheelOrderFinder(progress?.sums),
      speeds: fieldSpeeds(found),
      averager: new CanSpeedAverager(),
      retimer: new FrameRetimer(),
      imu: new ImuProcessor(),
    };
    const soFar = progress ? ` (${minutes(progress.sums.n)} min so far)` : '';
    this.deps.note(`can discovery: learning which wheel is which in ${hex(found.id)} from the gyro${soFar}`);
  }

  /** Gives the fields that turned out not to be wheels another chance. */
  forgetNotWheels(): void {
    // Cars still being learnt keep their sums. Learning begins anew at the next `refresh`, not
    // here.
    const open = Object.entries(this.stored()).filter(([, progress]) => progress?.notWheels === undefined);
    this.deps.store.setJson(CAN_WHEEL_ORDER_KEY, Object.fromEntries(open));
  }

  /**
   * Either source can complete a stretch, because wheel samples wait in the finder for their gyro
   * readings. Comparing the count before and after keeps the store from being written at every
   * frame.
   */
  private learn(add: (learning: Learning) => void): void {
    const { learning } = this;
    if (!learning) return;
    const { finder } = learning;
    const before = finder.stretches;
    add(learning);
    if (finder.stretches > before) this.judge(learning);
  }

  private judge({ vin, found, key, finder }: Learning): void {
    const verdict = finder.verdict();
    const { [vin]: _, ...others } = this.stored();
    const progress: WheelOrderProgress = { key, sums: finder.sums };
    if (verdict && !verdict.order) progress.notWheels = verdict.reason;
    // An order clears the car's record, a refusal is kept with its reason, and an open case keeps
    // its sums. After an order, `find` must return a message that has one, or the next `refresh`
    // starts from zero.
    this.deps.store.setJson(CAN_WHEEL_ORDER_KEY, verdict?.order ? others : { ...others, [vin]: progress });
    if (!verdict) return;

    // Cleared before `decided`, so that a `refresh` called from there doesn't take this learning
    // for one still running.
    this.learning = null;
    this.deps.note(`can discovery: ${verdictText(found, verdict, minutes(finder.stretches))}`);
    this.deps.decided(found, verdict, finder.stretches * STRETCH_S);
  }

  private stored(): Record<string, WheelOrderProgress | undefined> {
    return getNamed(this.deps.store, CAN_WHEEL_ORDER_KEY, isProgress);
  }
}

/**
 * Speeds stay in the order of the message's fields, which is what the finder numbers them by.
 */
function addFrames({ found, finder, speeds, averager, retimer }: Learning, frames: CanFrame[]): void {
  for (const { id, data, rxUs } of frames) {
    const v = id === found.id ? speeds(data) : null;
    if (!v) continue;
    const tUs = retimer.retime(id, rxUs);
    // The averager does not mind that nobody knows yet which wheel is which.
    for (const sample of averager.push({ q: 'wheels', tUs, v: v as FourWheels<number> })) {
      if (sample.wheelsMps) finder.addFields(sample.tUs, sample.wheelsMps);
    }
  }
}

function addMotion({ finder, imu }: Learning, rows: ImuSample[]): void {
  for (const row of rows) {
    const { yawRate, valid } = imu.process(row);
    // An invalid rate is passed on as null, not skipped: it voids the wheel samples around it,
    // which would otherwise be paired with the readings left over.
    finder.addGyro(row.tUs, valid ? yawRate : null);
  }
}

function verdictText(found: FoundSpeed, verdict: WheelOrderVerdict, afterMin: string): string {
  const id = hex(found.id);
  if (!verdict.order) {
    const { reason } = verdict;
    return `${id}'s fields aren't four wheels by the gyro (${reason}, from ${afterMin} min); turns stay on the phone's gyro`;
  }
  const keys = fieldKeys(found);
  // `order` lists field numbers by wheel: with [1, 3, 2, 0] the front left wheel is the second
  // field.
  const [fl, fr, rl, rr] = verdict.order.map(field => keys[field]);
  const shape = `track ${verdict.trackM.toFixed(2)} m, wheelbase ${verdict.wheelbaseM.toFixed(2)} m`;
  return (
    `wheels of ${id} by the gyro: fl ${fl}, fr ${fr}, rl ${rl}, rr ${rr} ` +
    `(${shape}, from ${afterMin} min); turns from them from the next drive`
  );
}

/**
 * 12 stretches are 60 s, shown as "1.0".
 */
function minutes(stretches: number): string {
  return ((stretches * STRETCH_S) / 60).toFixed(1);
}
