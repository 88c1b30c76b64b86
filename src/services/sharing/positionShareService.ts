import { haversineM } from '../../nav/geo/geodesy';
import { nowMs } from '../../platform/clock';
import { Emitter, type Unsubscribe } from '../../platform/emitter';
import { positionShare, type SharedFix, type ShareSetup } from '../../platform/modules/positionShare';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import type { ShownPosition } from '../position/shownPosition';
import { devSettings } from '../settings/devSettings';
import type { Source } from '../source';
import type { TakeoverState } from './gpsTakeover';
import { GpsTakeoverSwitch } from './gpsTakeoverSwitch';
import { type ShareHold, shareDecision } from './shareDecision';

/**
 * "unavailable": this device can't. "setup": the phone's settings don't allow it yet. "ready": waits for a trip.
 * "failed": until the driver comes back to the app, the next trip or the next switching on.
 */
export type ShareState =
  'unavailable' | 'off' | 'setup' | 'ready' | 'failed' | 'starting' | 'holding' | 'sharing';

/** How the sharing goes, as the trip's notification tells it. */
export type ShareNotice = 'gps' | 'car' | 'uncertain' | 'waiting' | 'failed';

export interface ShareSnapshot {
  enabled: boolean;
  state: ShareState;
  setup: ShareSetup | null;
  /** Why nothing goes out just now. */
  hold: ShareHold | null;
  error: string | null;
  /** What went out last; UTC ms. */
  last: { atMs: number; accuracyM: number } | null;
  gps: TakeoverState;
}

export interface PositionShareDeps {
  position: Source<ShownPosition | null>;
  recorder: Source<{
    state: RecorderSnapshot['state'];
    current: Pick<NonNullable<RecorderSnapshot['current']>, 'startReason'> | null;
  }>;
  link: Source<Pick<LinkSnapshot, 'activeDeviceId' | 'adapter'>>;
  /** Puts it into the trip's notification; false when there is none to take it. */
  notify(kind: ShareNotice | null): boolean;
  note(text: string): void;
}

export const SHARE_MIN_INTERVAL_MS = 900;
/** What the phone reports back is our own position when it is as near and as fresh as this. */
const SAME_PLACE_M = 1;
const FRESH_MS = 5000;

/**
 * Gives the shown position to the phone's other navigation apps while a trip is recorded: with jammed satellites it is
 * the only good one. Android takes it as a mock location.
 */
export class PositionShareService {
  private readonly native = positionShare;
  private readonly changes = new Emitter();
  private readonly unsubscribers: Unsubscribe[];
  private snapshot: ShareSnapshot;
  private tripActive: boolean;
  private running = false;
  /** A start or a stop is under way; `dirty`: more was asked for meanwhile. */
  private busy = false;
  private dirty = false;
  /** True after a failure. */
  private blocked = false;
  /** A killed app leaves the GPS taken and the mock location set. */
  private readonly cleared: Promise<void>;
  private takeover: GpsTakeoverSwitch | null = null;
  private seen: ShownPosition | null = null;
  private publishedMs = Number.NEGATIVE_INFINITY;
  private published: SharedFix | null = null;
  private holdNoted = false;
  private noticed: ShareNotice | null = null;

  constructor(private readonly deps: PositionShareDeps) {
    const { native } = this;
    this.cleared = this.stopNative();
    this.tripActive = this.isTripActive();
    this.snapshot = {
      enabled: devSettings.get().positionShare,
      state: 'off',
      setup: this.readSetup(),
      hold: null,
      error: null,
      last: null,
      gps: 'real',
    };
    const { position, recorder, link } = deps;
    const errors = native?.addListener('onShareError', error => this.onNativeError(error));
    this.unsubscribers = [
      position.subscribe(() => this.onPosition()),
      recorder.subscribe(() => this.onTrip()),
      link.subscribe(() => this.onTrip()),
      devSettings.subscribe(() => this.onSetting()),
      () => errors?.remove(),
    ];
    this.sync();
  }

  getSnapshot = (): ShareSnapshot => this.snapshot;

  subscribe = (listener: () => void): Unsubscribe => this.changes.on(listener);

  /** Whether simulated fixes of the phone may be this app's own ones. */
  sharesPosition = (): boolean => this.running || this.busy;

  /** The driver may have changed the phone's settings. */
  recheck(): void {
    this.blocked = false;
    this.update({ setup: this.readSetup() });
    this.sync();
  }

  /** Whether the phone's other apps really get the position: "other" when something else sets it. */
  async verify(): Promise<'ok' | 'other' | 'none'> {
    const { native, published } = this;
    if (!native || !this.running || !published) return 'none';
    const back = await native.readBack().catch(() => null);
    if (!back) return 'none';
    const isOurs =
      back.mock && haversineM(back, published) <= SAME_PLACE_M && Date.now() - back.atMs <= FRESH_MS;
    return isOurs ? 'ok' : 'other';
  }

  dispose(): void {
    for (const unsubscribe of this.unsubscribers) unsubscribe();
    if (this.running) void this.stopNative();
    this.running = false;
  }

  /** The only way in which sharing starts and stops. */
  private sync(): void {
    if (this.busy) {
      this.dirty = true;
      return;
    }
    const wanted = this.isWanted();
    if (wanted === this.running) {
      if (!this.running) this.update({ state: this.idleState(), hold: null });
      this.showNotice();
      return;
    }
    this.busy = true;
    void (wanted ? this.start() : this.stop()).then(() => {
      this.busy = false;
      if (!this.dirty) return this.showNotice();
      this.dirty = false;
      this.sync();
    });
  }

  private async start(): Promise<void> {
    const { native, deps } = this;
    this.update({ state: 'starting', error: null });
    try {
      await this.cleared;
      await native!.start();
    } catch (error) {
      const { code = 'start-failed', message } = error as { code?: string; message: string };
      this.fail(code, message);
      this.update({ state: 'failed' });
      return;
    }
    this.running = true;
    this.takeover = new GpsTakeoverSwitch(native!, deps.note);
    this.seen = null;
    this.publishedMs = Number.NEGATIVE_INFINITY;
    this.holdNoted = false;
    this.update({ state: 'holding', hold: 'none' });
    deps.note('position share on');
  }

  private async stop(): Promise<void> {
    this.running = false;
    this.published = null;
    this.takeover = null;
    await this.stopNative();
    this.deps.note('position share off');
    this.update({ state: this.idleState(), hold: null, last: null, gps: 'real' });
  }

  private async stopNative(): Promise<void> {
    try {
      await this.native?.stop();
    } catch (error) {
      console.warn('position share', error);
    }
  }

  private fail(code: string, message: string): void {
    this.deps.note(`position share failed: ${code} ${message}`);
    this.blocked = true;
    this.update({ error: message, setup: this.readSetup() });
  }

  private onSetting(): void {
    const enabled = devSettings.get().positionShare;
    if (enabled === this.snapshot.enabled) return;
    if (enabled) this.blocked = false;
    this.update({ enabled, setup: this.readSetup(), ...(enabled && { error: null }) });
    this.sync();
  }

  private onTrip(): void {
    const active = this.isTripActive();
    if (active === this.tripActive) return;
    this.tripActive = active;
    if (active) {
      this.blocked = false;
      this.update({ setup: this.readSetup(), error: null });
    }
    this.sync();
  }

  private onNativeError({ code, message }: { code: string; message: string }): void {
    if (!this.running) return;
    if (code === 'gps-failed') {
      this.takeover?.block(message);
      this.update({ gps: 'real' });
      return;
    }
    this.fail(code, message);
    this.sync();
  }

  private onPosition(): void {
    if (this.running && !this.busy) this.share(this.deps.position.getSnapshot());
    this.showNotice();
  }

  private share(position: ShownPosition | null): void {
    if (position === this.seen) return;
    // The wall clock may be set back on the way, and sharing would wait until it has caught up.
    const now = nowMs();
    const { fix, hold } = shareDecision(position, this.snapshot.hold);
    this.takeover!.sync(now, position, fix !== undefined);
    this.update({ gps: this.takeover!.state });
    if (hold) {
      this.seen = position;
      this.hold(hold);
    } else if (now - this.publishedMs >= SHARE_MIN_INTERVAL_MS) {
      this.seen = position;
      this.publish(fix, now);
    }
  }

  private publish(fix: SharedFix, now: number): void {
    if (!this.native!.publish(fix)) return;
    if (this.holdNoted) this.deps.note('position share resumed');
    this.holdNoted = false;
    this.publishedMs = now;
    this.published = fix;
    this.update({ state: 'sharing', hold: null, last: { atMs: Date.now(), accuracyM: fix.accuracyM } });
  }

  private hold(hold: ShareHold): void {
    if (hold !== this.snapshot.hold) {
      this.deps.note(`position share hold: ${hold}`);
      this.holdNoted = true;
    }
    this.update({ state: 'holding', hold });
  }

  private showNotice(): void {
    const notice = this.notice();
    if (notice === this.noticed) return;
    const isShown = this.deps.notify(notice);
    if (isShown || notice === null || !this.tripActive) this.noticed = notice;
  }

  private notice(): ShareNotice | null {
    const { enabled, state, hold } = this.snapshot;
    if (!enabled || !this.tripActive || state === 'unavailable') return null;
    if (state === 'sharing') return this.deps.position.getSnapshot()?.trust === 'TRUSTED' ? 'gps' : 'car';
    if (state === 'holding') return hold === 'uncertain' ? 'uncertain' : 'waiting';
    return state === 'starting' ? 'waiting' : 'failed';
  }

  private idleState(): ShareState {
    if (!this.native) return 'unavailable';
    if (!this.snapshot.enabled) return 'off';
    if (this.blocked) return 'failed';
    return this.isSetUp() ? 'ready' : 'setup';
  }

  private isWanted(): boolean {
    return this.snapshot.enabled && this.tripActive && !this.blocked && this.isSetUp();
  }

  private isSetUp(): boolean {
    const { setup } = this.snapshot;
    return Boolean(setup?.mockLocationApp && setup.playServices);
  }

  private readSetup(): ShareSetup | null {
    try {
      return this.native?.setup() ?? null;
    } catch (error) {
      console.warn('position share', error);
      return null;
    }
  }

  /** A trip recorded by hand may be a walk, unless an adapter says that a car takes part. */
  private isTripActive(): boolean {
    const { state, current } = this.deps.recorder.getSnapshot();
    if (state !== 'recording') return false;
    const { activeDeviceId, adapter } = this.deps.link.getSnapshot();
    if (activeDeviceId !== null && adapter !== null) return true;
    return current !== null && current.startReason !== 'manual';
  }

  /** The same object when nothing changed. */
  private update(change: Partial<ShareSnapshot>): void {
    const names = Object.keys(change) as (keyof ShareSnapshot)[];
    if (names.every(name => change[name] === this.snapshot[name])) return;
    this.snapshot = { ...this.snapshot, ...change };
    this.changes.emit();
  }
}
