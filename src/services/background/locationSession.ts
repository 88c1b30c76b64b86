import { getAppState, onAppState } from '../../platform/appState';
import type { Unsubscribe } from '../../platform/emitter';
import { sensorCapture } from '../../platform/modules/sensorCapture';
import type { Observable } from '../../platform/observable';
import { backgroundLocation } from '../../platform/permissions';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import type { Source } from '../source';

export const RELEASE_AFTER_LEAVING_MS = 1_800_000;

export interface LocationSessionDeps {
  recorder: Source<Pick<RecorderSnapshot, 'state'>>;
  link: Source<Pick<LinkSnapshot, 'engine'>>;
  /** The car's screen shows the app. */
  carScreen: Pick<Observable<boolean>, 'get' | 'subscribe'>;
  note(text: string): void;
}

/**
 * Keeps the phone's position coming while the app is not in front: all through a drive, and for half an hour after the
 * driver has left, since a drive may begin. With location allowed at all times the system starts the app by itself, so
 * nothing needs to be held then.
 */
export class LocationSession {
  private held = false;
  /** Location is allowed at all times, as far as known. */
  private always = false;
  private busy = false;
  private holding = false;
  /** Something changed while the session was being asked for. */
  private holdAgain = false;
  private release: ReturnType<typeof setTimeout> | null = null;
  private unsubscribers: Unsubscribe[] = [];

  constructor(private readonly deps: LocationSessionDeps) {}

  start(): void {
    const { recorder, link, carScreen } = this.deps;
    this.unsubscribers = [
      onAppState(() => this.sync()),
      carScreen.subscribe(() => this.sync()),
      recorder.subscribe(() => this.followBusy()),
      link.subscribe(() => this.followBusy()),
    ];
    if (!this.isInFront()) void this.letGoOfLaunch();
    this.sync();
  }

  stop(): void {
    for (const unsubscribe of this.unsubscribers.splice(0)) unsubscribe();
    this.cancelRelease();
  }

  /** Recorder and link change many times a second. */
  private followBusy(): void {
    if (this.isBusy() !== this.busy) this.sync();
  }

  private sync(): void {
    this.busy = this.isBusy();
    if (this.isInFront()) {
      this.cancelRelease();
      void this.hold();
    } else if (this.busy) this.cancelRelease();
    else if (this.held && !this.release) {
      this.release = setTimeout(() => this.letGo(), this.always ? 0 : RELEASE_AFTER_LEAVING_MS);
    }
  }

  private async hold(): Promise<void> {
    this.holdAgain = true;
    if (this.holding) return;
    this.holding = true;
    while (this.holdAgain && this.isInFront()) {
      this.holdAgain = false;
      this.always = await isAlwaysAllowed();
      const held = await switchSession(true);
      if (held && !this.held) this.deps.note('location session held');
      this.held = held;
    }
    this.holding = false;
    if (!this.isInFront()) this.sync();
  }

  private letGo(): void {
    this.release = null;
    if (this.isInFront() || this.isBusy()) return;
    this.held = false;
    void switchSession(false);
    const why = this.always
      ? 'away from the app with no trip (location Always)'
      : `${RELEASE_AFTER_LEAVING_MS / 60_000} min away with no trip`;
    this.deps.note(`location session let go: ${why}`);
  }

  /** The system holds a session for an app that it starts in the background. */
  private async letGoOfLaunch(): Promise<void> {
    if (!(await isAlwaysAllowed()) || this.isInFront() || this.isBusy()) return;
    void switchSession(false);
    this.deps.note(
      'location session let go: started in the background with nothing going on (location Always)',
    );
  }

  private cancelRelease(): void {
    if (this.release) clearTimeout(this.release);
    this.release = null;
  }

  private isInFront(): boolean {
    const state = getAppState();
    return state === 'active' || (state === 'inactive' && this.deps.carScreen.get());
  }

  private isBusy(): boolean {
    const { recorder, link, carScreen } = this.deps;
    const { state } = recorder.getSnapshot();
    if (carScreen.get() || state === 'recording' || state === 'lingering') return true;
    const { engine } = link.getSnapshot();
    return state === 'armed' && (engine === 'engine-off' || engine === 'engine-running');
  }
}

async function isAlwaysAllowed(): Promise<boolean> {
  try {
    return (await backgroundLocation.get()).granted;
  } catch {
    return false;
  }
}

async function switchSession(on: boolean): Promise<boolean> {
  try {
    return await sensorCapture.setLocationSession(on);
  } catch (error) {
    console.warn('location session', error);
    return false;
  }
}
