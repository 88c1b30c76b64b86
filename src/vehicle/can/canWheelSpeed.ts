import { Emitter } from '../../platform/emitter';
import type { KvStore } from '../../platform/kvStore';
import type { VehicleLinkCore } from '../link/vehicleLinkCore';
import type { ImuBatch } from '../sensors/sensorRecords';
import { CanAutoIds, type CanAutoIdsStatus, idsAfterBufferFull } from './canAutoIds';
import { type CarBus, carBusOf } from './carBus';
import type { CarReports } from './carReports';
import { CanDiscovery, type CanDiscoveryStatus } from './discovery/canDiscovery';
import { CanProbation, type CanProbationStatus } from './probation/canProbation';
import { type CanProfile, navigationIds } from './profiles/carProfile';
import { isFoundKey } from './profiles/foundSpeed';
import { CanSpeedFeed } from './speed/canSpeedFeed';
import { CanWheelOrder } from './wheelOrder/canWheelOrder';

export interface CanWheelSpeedDeps {
  link: VehicleLinkCore;
  sensors: { imu: Emitter<[ImuBatch]> };
  nowUs(): number;
  store: KvStore;
  reports: CarReports;
  note(text: string): void;
}

/** A status that screens can follow. */
export interface StatusSource<T> {
  status(): T;
  subscribe(listener: () => void): () => void;
}

/**
 * Gives the vehicle link the car's speed from its CAN bus in place of the slower OBD polls. Five services share the
 * work: one chooses the ids to listen to, one reads the speed, one checks it against OBD, one searches the buses of
 * unknown cars, and one learns their wheels. They know nothing of each other; here they are put together.
 */
export class CanWheelSpeed {
  /** Its `onSample` gives the wheel speeds. */
  readonly feed: CanSpeedFeed;
  readonly canAuto: StatusSource<CanAutoIdsStatus>;
  readonly canProbation: StatusSource<CanProbationStatus>;
  readonly canDiscovery: StatusSource<CanDiscoveryStatus>;

  private running = false;
  private readonly bus: CarBus;
  private readonly autoIds: CanAutoIds;
  private readonly probation: CanProbation;
  private readonly discovery: CanDiscovery;
  private readonly wheelOrder: CanWheelOrder;

  constructor(private readonly deps: CanWheelSpeedDeps) {
    const { link, sensors, nowUs, store, reports, note } = deps;
    const bus = carBusOf(link, nowUs);
    const shared = { bus, nowUs, store, reports, note };
    const changed = {
      autoIds: new Emitter<[]>(),
      probation: new Emitter<[]>(),
      discovery: new Emitter<[]>(),
    };

    this.bus = bus;
    this.feed = new CanSpeedFeed({
      ...shared,
      admit: profile => this.probation.admit(profile),
      extraProfiles: () => (this.discovery.profile ? [this.discovery.profile] : []),
      active: () => !this.discovery.searching,
    });
    this.probation = new CanProbation({
      ...shared,
      onCanSpeed: listener => this.feed.onSpeed(listener),
      promote: () => this.feed.promote(),
      onStatus: status => {
        if (status.state === 'failed' && isFoundKey(status.profile)) this.discovery.rejectFound();
        changed.probation.emit();
      },
    });
    this.autoIds = new CanAutoIds({
      ...shared,
      onStatus: () => {
        changed.autoIds.emit();
        this.discovery.refresh();
      },
    });
    this.discovery = new CanDiscovery({
      ...shared,
      canAuto: () => this.autoIds.status,
      found: profile => this.readBy(profile),
      isProven: key => this.probation.hasPassed(key),
      onStatus: () => {
        this.wheelOrder.refresh();
        changed.discovery.emit();
      },
    });
    this.wheelOrder = new CanWheelOrder({
      ...shared,
      find: () => this.discovery.find,
      onImu: listener =>
        sensors.imu.on(({ motion }) => {
          if (!this.wheelOrder.isLearning) return;
          listener(motion.map(({ timestampUs, ...row }) => ({ tUs: timestampUs, ...row })));
        }),
      decided: (found, verdict, seconds) => this.discovery.setOrder(found, verdict, seconds),
    });
    this.canAuto = sourceOf(changed.autoIds, () => this.autoIds.status);
    this.canProbation = sourceOf(changed.probation, () => this.probation.status);
    this.canDiscovery = sourceOf(changed.discovery, () => this.discovery.status);

    link.subscribe(() => {
      this.autoIds.refresh();
      this.discovery.refresh();
    });
    link.onEngineState(state => {
      if (state === 'ignition-off' && this.running) this.endDrive();
    });
    link.onCanBufferFull(() => this.listenToLess());
  }

  start(): void {
    this.running = true;
    this.autoIds.start();
    this.probation.start();
    this.feed.start();
    this.discovery.start();
    this.wheelOrder.start();
  }

  /** The speed comes from OBD alone. */
  stop(): void {
    this.running = false;
    this.autoIds.stop();
    this.wheelOrder.stop();
    this.discovery.stop();
    this.bus.listen(null);
    this.feed.stop();
    this.probation.stop();
    this.bus.setTrusted(true);
  }

  /** Forgets what was given up on, so that every car and adapter gets another chance. */
  forgetFailures(): void {
    this.deps.link.retryCanShadow();
    this.autoIds.forgetNone();
    this.probation.forgetFailed();
    this.discovery.forgetNone();
    this.wheelOrder.forgetNotWheels();
  }

  /** From now on the car is read by the message that was found. */
  private readBy(profile: CanProfile): void {
    restart(this.feed);
    this.bus.listen(navigationIds(profile));
  }

  /** What this drive gave up on is tried again on the next. */
  private endDrive(): void {
    const { discovery, probation, feed, autoIds } = this;
    discovery.nextDrive();
    if (discovery.status.state === 'aborted') restart(discovery);
    const { status } = probation;
    if (status.state !== 'aborted') return;
    restart(probation);
    restart(feed);
    restart(autoIds);
    // No choice of ids leads to a found message: the discovery has to listen to it again, once all others are ready.
    if (isFoundKey(status.profile)) restart(discovery);
  }

  private listenToLess(): void {
    // The feed may still know a message that was refused, while the search is about others.
    if (this.discovery.searching) return;
    const listened = this.bus.listened();
    const ids = idsAfterBufferFull(listened, this.feed.profile);
    if (!listened || !ids) return;
    this.deps.note(
      `can: buffer full with ${listened.length} ids, listening to the ${ids.length} navigation needs`,
    );
    this.bus.listen(ids);
  }
}

function restart(service: { start(): void; stop(): void }): void {
  service.stop();
  service.start();
}

function sourceOf<T>(changes: Emitter<[]>, status: () => T): StatusSource<T> {
  return { status, subscribe: listener => changes.on(listener) };
}
