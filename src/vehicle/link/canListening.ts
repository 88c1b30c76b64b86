import type { KvStore } from '../../platform/kvStore';
import { getNamed, isText } from '../../platform/records';
import { hex } from '../hex';
import type { Clock } from '../linkClock';
import type { IdDigits } from '../monitor/collector';
import { MONITOR_COMMAND_TIMEOUT_MS } from '../monitor/commands';
import type { CanShadowStatus } from '../monitor/frames';
import { CanShadow } from '../monitor/shadow';
import type { EngineStateMachine } from '../obd/engineState';
import type { LinkFeed } from './feed';
import type { Line, LinkRun } from './line';
import type { LinkSnapshot } from './linkSnapshot';
import type { LinkMemory } from './memory';
import type { SpeedSource } from './speedSource';

/** Adapters that froze in the monitor on the road, with the chip and firmware they had then. */
const FROZEN_KEY = 'vehicleLink.canShadowFrozeDriving';
const STATUS_PERIOD_US = 1_000_000;
/** An adapter that seems frozen again so soon does it by itself, not by the radio. */
const FORGIVE_AGAIN_US = 600_000_000;

export const NEEDS_STN = 'needs an STN adapter';

export interface CanListeningDeps {
  clock: Clock;
  store: KvStore;
  feed: LinkFeed;
  line: Line;
  memory: LinkMemory;
  engine: EngineStateMachine;
  speed: SpeedSource;
  /** The adapter went silent in the monitor and must be brought back. */
  onFrozen(run: LinkRun): void;
}

/** Decides whether the CAN bus can be listened to between polls, and installs the shadow monitor that does it. */
export class CanListening {
  private ids: number[] | null = null;
  private lastStatusUs = 0;
  private forgivenUs = Number.NEGATIVE_INFINITY;

  constructor(private readonly deps: CanListeningDeps) {}

  /** The ids to listen to; none turns listening off. */
  setIds(ids: number[] | null): void {
    const wanted = ids?.length ? ids : null;
    if (JSON.stringify(wanted) === JSON.stringify(this.ids)) return;
    this.ids = wanted;
    this.attachAgain();
  }

  /** Forgets the freezes: every adapter gets another try. */
  retry(): void {
    if (Object.keys(this.frozenChips()).length === 0) return;
    this.deps.store.setJson(FROZEN_KEY, {});
    this.deps.feed.event('can-shadow', 'freezes forgotten: the monitor gets another try');
    this.attachAgain();
  }

  /** The adapter that seemed frozen has answered: the radio may have held it up, and it would be left alone for good. */
  forgiveFreeze(): void {
    const { clock, feed, store } = this.deps;
    const deviceId = feed.snapshot.adapter?.deviceId;
    const { [deviceId ?? '']: chip, ...others } = this.frozenChips();
    const nowUs = clock.nowUs();
    if (!chip || nowUs - this.forgivenUs < FORGIVE_AGAIN_US) return;
    this.forgivenUs = nowUs;
    store.setJson(FROZEN_KEY, others);
    feed.event('can-shadow', 'the adapter was not frozen: the monitor gets another try');
  }

  /** 8 hex digits on the protocols with 29-bit ids. */
  idDigits(): IdDigits {
    const protocol = this.protocol();
    return protocol === 7 || protocol === 9 ? 8 : 3;
  }

  /** Why the bus cannot be heard through this adapter, or null. */
  obstacle(): 'adapter' | 'car' | null {
    const { line, feed } = this.deps;
    if (!line.transport?.writeRaw || !/^STN/i.test(feed.snapshot.adapter?.chip ?? '')) return 'adapter';
    const protocol = this.protocol() ?? 0;
    return protocol >= 6 && protocol <= 9 ? null : 'car';
  }

  attach(run: LinkRun): void {
    const { feed } = this.deps;
    const previous = run.shadow;
    previous?.disable();
    if (previous?.running) run.retiredShadow = previous;

    const obstacle = this.obstacle();
    const frozenChip = this.frozenChip();
    const canOff = obstacle ?? (frozenChip ? 'firmware' : null);
    if (this.ids && canOff) {
      const reasons: Record<NonNullable<LinkSnapshot['canOff']>, string> = {
        adapter: NEEDS_STN,
        car: 'needs a car on CAN',
        firmware: `the adapter froze in the monitor on this firmware (${frozenChip})`,
      };
      feed.event('can-shadow', `off: ${reasons[canOff]}`);
    }
    run.shadow = this.ids && !canOff ? this.createShadow(run, this.ids) : null;
    run.session.setIdleMonitor(run.shadow);
    if (previous && !run.shadow) void this.restore(run);
    feed.update({ canShadow: run.shadow?.status ?? null, canOff });
  }

  private attachAgain(): void {
    const { run } = this.deps.line;
    if (run?.poller) this.attach(run);
  }

  private createShadow(run: LinkRun, ids: number[]): CanShadow {
    const { clock, feed, engine, speed } = this.deps;
    const shadow: CanShadow = new CanShadow({
      clock,
      writeRaw: async text => {
        run.check();
        await run.transport.writeRaw?.(text);
      },
      ids,
      idDigits: this.idDigits(),
      pinnedEcu: run.pinnedEcu,
      awake: () => engine.state === 'engine-running' || engine.state === 'engine-off',
      moving: () => speed.movingByObd,
      onFrames: frames => feed.canFrames.emit(frames),
      onWindow: window => feed.canWindows.emit(window),
      onBufferFull: window => feed.canBufferFull.emit(window),
      onEvent: (text, fullText) => feed.event('can-shadow', text, fullText),
      // A replaced shadow still closes its last window.
      onStatus: status => {
        if (run.shadow === shadow) this.publish(status);
      },
      onFailed: (_reason, frozen) => {
        if (this.deps.line.run !== run) return;
        if (!frozen) {
          void this.restore(run);
          return;
        }
        const { adapter, lastSpeed } = feed.snapshot;
        // Standing still, the adapter may just have lost its power with the ignition.
        if (adapter?.chip && (lastSpeed?.raw ?? 0) > 0) this.markFrozen(adapter.deviceId, adapter.chip);
        this.deps.onFrozen(run);
      },
    });
    return shadow;
  }

  private publish(status: CanShadowStatus): void {
    const nowUs = this.deps.clock.nowUs();
    const shown = this.deps.feed.snapshot.canShadow;
    const isNews = !shown || shown.state !== status.state || shown.failure !== status.failure;
    if (!isNews && nowUs - this.lastStatusUs < STATUS_PERIOD_US) return;
    this.lastStatusUs = nowUs;
    this.deps.feed.update({ canShadow: status });
  }

  /** Back to what polls need: the receive filter on the polled ECU, no headers. */
  private async restore(run: LinkRun): Promise<void> {
    const options = { timeoutMs: MONITOR_COMMAND_TIMEOUT_MS };
    await run.session
      .exclusive(async send => {
        await send('ATAR', options);
        if (run.pinnedEcu !== null) await send(`ATCRA${hex(run.pinnedEcu)}`, options);
        await send('ATH0', options);
      })
      // A lost link takes the adapter's settings along anyway.
      .catch(() => {});
  }

  private markFrozen(deviceId: string, chip: string): void {
    const { feed, store } = this.deps;
    feed.event('can-shadow', `froze the adapter: off on ${chip} from now on`);
    feed.update({ canOff: 'firmware' });
    store.setJson(FROZEN_KEY, { ...this.frozenChips(), [deviceId]: chip });
  }

  /** The chip text, when this adapter froze with it before; new firmware gets a new chance. */
  private frozenChip(): string | null {
    const { adapter } = this.deps.feed.snapshot;
    const chip = adapter && this.frozenChips()[adapter.deviceId];
    return chip && chip === adapter.chip ? chip : null;
  }

  private frozenChips(): Record<string, string | undefined> {
    return getNamed(this.deps.store, FROZEN_KEY, isText);
  }

  private protocol(): number | null {
    const { feed, memory } = this.deps;
    return memory.adapter(feed.snapshot.activeDeviceId)?.protocolNumber ?? null;
  }
}
