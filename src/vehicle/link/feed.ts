/*
 * Keeps the link's current state as one snapshot and offers streams for samples, exchanges, events
 * and CAN data. A patch given to `update` is merged into a copy, which replaces the snapshot
 * before `changes` fires without a payload, so listeners read the new state from `snapshot`.
 * Emitting on a stream leaves the snapshot alone; a caller that wants both does both.
 */
import type { EngineState } from '../../nav/mapmatch/inputs';
import { Emitter } from '../../platform/emitter';
import type { ExchangeRecord } from '../elm/exchange';
import type { Clock } from '../linkClock';
import type { CanFrame, CanWindow } from '../monitor/frames';
import type { RpmSample, SpeedSample } from '../obd/samples';
import { isCarReached, type LinkEvent, type LinkSnapshot } from './linkSnapshot';

const FIRST_SNAPSHOT: LinkSnapshot = {
  link: 'idle',
  error: null,
  devices: [],
  discovering: false,
  activeDeviceId: null,
  adapter: null,
  vehicle: null,
  protocolSearch: false,
  tryingSinceMs: null,
  engine: 'unknown',
  lastSpeed: null,
  lastRpm: null,
  stats: null,
  speedFromCan: false,
  canShadow: null,
  canOff: null,
};

/** All that the link tells the world: one snapshot, and the streams of what happens. */
export class LinkFeed {
  readonly changes = new Emitter<[]>();
  readonly speed = new Emitter<[SpeedSample]>();
  readonly rpm = new Emitter<[RpmSample]>();
  readonly engine = new Emitter<[EngineState, tUs: number]>();
  readonly exchanges = new Emitter<[ExchangeRecord]>();
  readonly events = new Emitter<[LinkEvent]>();
  readonly canFrames = new Emitter<[CanFrame[]]>();
  readonly canWindows = new Emitter<[CanWindow]>();
  readonly canBufferFull = new Emitter<[CanWindow]>();

  private current = FIRST_SNAPSHOT;

  constructor(
    private readonly clock: Clock,
    private readonly nowMs: () => number,
  ) {}

  get snapshot(): LinkSnapshot {
    return this.current;
  }

  /** The only writer of the snapshot. */
  update(patch: Partial<LinkSnapshot>): void {
    // The merge is shallow: a nested object such as `adapter` is replaced whole, so callers spread
    // the old one into their patch.
    const next = { ...this.current, ...patch };
    if (isCarReached(next)) {
      // Overrides even a time given in the patch.
      next.tryingSinceMs = null;
    } else if (!('tryingSinceMs' in patch) && next.link !== 'idle' && next.link !== 'error') {
      const nextStep =
        next.link !== this.current.link && (next.link === 'probing' || next.link === 'initializing');
      // Connecting at 1000 starts the count, probing at 4000 and initializing at 9000 restart it,
      // and standby after that keeps 9000. A patch that names the field itself, even with null,
      // skips this.
      if (next.tryingSinceMs === null || nextStep) next.tryingSinceMs = this.nowMs();
    }
    this.current = next;
    this.changes.emit();
  }

  /** `fullDetail`: the detail with adapter text, which must stay on the phone. */
  event(type: string, detail?: string, fullDetail = detail, tUs = this.clock.nowUs()): void {
    const event: LinkEvent = { type, tUs };
    if (detail !== undefined) event.detail = detail;
    if (fullDetail !== detail) event.fullDetail = fullDetail;
    this.events.emit(event);
  }
}
