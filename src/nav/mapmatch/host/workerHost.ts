import type { EngineState, WheelSample } from '../inputs';
import { Navigator } from '../navigator';
import type { NavConfig } from '../navigator/navConfig';
import type { DriverPosition, NavPose } from '../navigator/navRecords';
import type { MapMatchConfig } from '../particles/mapMatchConfig';
import type { WheelYawCalibration } from '../wheelYawCalibrator';
import type {
  MatcherTimes,
  NavInput,
  NavigatorHost,
  NavigatorView,
  OnAnswer,
  OnFix,
  RoadGraphEntry,
} from './navigatorHost';
import { packInputs } from './packedInputs';
import type { NavigatorLink, NavReply, NavRequest } from './protocol';
import { type NavigatorSnapshot, snapshotOf, viewOf } from './snapshot';

/** Particles travel for this long after somebody looked at them. */
const PARTICLES_FOR_MS = 2000;

type WithoutId<T> = T extends unknown ? Omit<T, 'id'> : never;

/**
 * Drives a navigator in another runtime by messages, and shows its latest snapshot. Each navigator has a number:
 * answers that an older one gave late must not speak for the newer one.
 */
export class WorkerNavigatorHost implements NavigatorHost {
  private view: NavigatorView | null = null;
  private navId = 0;
  private nextId = 1;
  private readonly waiting = new Map<number, (reply: NavReply) => void>();
  private wheels: NavReply['wheels'] = { turnsUs: Number.NEGATIVE_INFINITY, calibration: null };
  private readonly times: MatcherTimes = { updateTimes: [], startTimes: [] };
  private particlesUntilMs = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly link: NavigatorLink,
    private readonly options: { nowMs(): number; error(text: string): void },
  ) {
    link.onReply(reply => this.receive(reply));
  }

  get nav(): NavigatorView | null {
    return this.view;
  }

  get wheelTurnsUs(): number {
    return this.wheels.turnsUs;
  }

  get wheelYaw(): WheelYawCalibration | null {
    return this.wheels.calibration;
  }

  create(config: Partial<NavConfig>, engine: EngineState): void {
    this.navId += 1;
    this.link.post({ kind: 'create', navId: this.navId, config, engine });
    // Until the first reply the view shows what any new navigator would.
    const fresh = new Navigator(config);
    fresh.setEngine(engine);
    this.show(snapshotOf(fresh, Number.NEGATIVE_INFINITY, false));
  }

  drop(): void {
    this.navId += 1;
    this.link.post({ kind: 'drop' });
    this.view = null;
  }

  setRoadGraph(entry: Omit<RoadGraphEntry, 'graph'> | null, config?: Partial<MapMatchConfig>): void {
    if (!entry) {
      this.link.post({ kind: 'roadGraph', graph: null, config });
    } else if (entry.file) {
      const { path, centre } = entry.file;
      this.link.post({ kind: 'roadGraph', graph: { key: entry.key, path, centre }, config });
    } else {
      this.options.error(`nav worker: the road graph ${entry.key} has no file to open`);
    }
  }

  setEngine(state: EngineState): void {
    this.link.post({ kind: 'engine', state });
  }

  setWheelYaw(on: boolean, exact = false): void {
    this.link.post({ kind: 'wheelYaw', on, exact });
  }

  addWheels(sample: WheelSample): void {
    this.link.post({ kind: 'wheels', sample });
  }

  setSpeedScalePrior(ks: number, ksVar: number): void {
    this.link.post({ kind: 'speedScalePrior', ks, ksVar });
  }

  setPosition(position: DriverPosition): void {
    this.link.post({ kind: 'position', position });
  }

  /** What the wheels have learnt outlives navigators, so any navigator's answer counts. */
  seedWheelYaw(start: WheelYawCalibration, onAnswer: OnAnswer): void {
    this.request({ kind: 'seedWheelYaw', start }, ({ answer }) => onAnswer(answer === true));
  }

  startFromPose(pose: NavPose, onAnswer: OnAnswer): void {
    this.request({ kind: 'startFromPose', pose }, (reply, current) =>
      onAnswer(current && reply.answer === true),
    );
  }

  answerPose(here: boolean, onAnswer: OnAnswer): void {
    this.request({ kind: 'answerPose', here }, (reply, current) =>
      onAnswer(current && reply.answer === true),
    );
  }

  feed(inputs: readonly NavInput[], onFix: OnFix, done: () => void): void {
    // Callers keep notes of their own on fixes, which need not travel.
    const bare = inputs.map(input => ('fix' in input ? { tUs: input.tUs, fix: input.fix } : input));
    const particles = this.options.nowMs() < this.particlesUntilMs;
    this.request({ kind: 'feed', packed: packInputs(bare), particles }, ({ fixes = [] }, current) => {
      if (current) for (const fix of fixes) onFix(...fix);
      done();
    });
  }

  private show(snapshot: NavigatorSnapshot): void {
    this.view = viewOf(snapshot, this.times, () => {
      this.particlesUntilMs = this.options.nowMs() + PARTICLES_FOR_MS;
    });
  }

  /** `current` tells whether the navigator that answered is still the one in use. */
  private request(
    message: WithoutId<NavRequest>,
    onReply: (reply: NavReply, current: boolean) => void,
  ): void {
    const id = this.nextId++;
    this.waiting.set(id, reply => onReply(reply, reply.navId === this.navId));
    this.link.post({ ...message, id } as NavRequest);
  }

  private receive(reply: NavReply): void {
    if (reply.error !== undefined) this.options.error(`nav worker: ${reply.error}`);
    this.wheels = reply.wheels;
    this.times.updateTimes.push(...reply.updateTimes);
    this.times.startTimes.push(...reply.startTimes);
    if (this.view && reply.navId === this.navId && reply.snapshot) this.show(reply.snapshot);
    const onReply = this.waiting.get(reply.id);
    this.waiting.delete(reply.id);
    onReply?.(reply);
  }
}
