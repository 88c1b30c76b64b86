import type { Unsubscribe } from '../platform/emitter';
import { carNotice } from './carRecords';
import type { CarSessionDeps, SessionNotes } from './carSessionDeps';

/** How often the session looks for what nothing tells it: a permission given in the phone's settings, a position set. */
export const NOTICE_CHECK_MS = 5000;

/** Tells the driver on the car's screen what keeps the app from leading. */
export class CarNotices {
  /** Null until the system has answered. */
  private located: boolean | null = null;
  /** Text of the last notice sent; "null" was sent too, so it differs from none. */
  private sentText = '';
  private stopChecking: Unsubscribe | null = null;
  private hasEnded = false;

  constructor(
    private readonly deps: CarSessionDeps,
    private readonly notes: SessionNotes,
  ) {}

  readonly send = (): void => {
    if (this.hasEnded) return;
    const { native, map, held, positionSet, phoneFree = false, strings, every } = this.deps;
    const reasons = {
      hasMap: map.installed(),
      located: this.located,
      isHeld: held.get() !== null,
      isPositionSet: positionSet(),
      phoneFree,
    };
    const notice = carNotice(reasons, strings().t);
    const text = JSON.stringify(notice);
    if (text !== this.sentText) {
      this.sentText = text;
      this.notes.watch(native.setNotice(notice));
    }
    if (notice) this.stopChecking ??= every(NOTICE_CHECK_MS, this.check);
    else this.rest();
  };

  /** Asks whether the app may know where it is. */
  readonly askLocated = (): void => {
    const answer = this.deps.located().then(granted => this.take(granted));
    this.notes.watch(answer, 'location permission unknown: ');
  };

  /** For moments at which the driver may just have come from the settings. */
  readonly askIfRefused = (): void => {
    if (this.located === false) this.askLocated();
  };

  readonly end = (): void => {
    this.hasEnded = true;
    this.rest();
  };

  private readonly check = (): void => {
    if (this.located === false) this.askLocated();
    else this.send();
  };

  private take(granted: boolean): void {
    if (this.hasEnded) return;
    const wasRefused = this.located === false;
    this.located = granted;
    if (!granted && !wasRefused) this.notes.write(': no location permission');
    if (granted && wasRefused) {
      this.notes.write(': location allowed');
      this.deps.retryLocation();
    }
    this.send();
  }

  private rest(): void {
    this.stopChecking?.();
    this.stopChecking = null;
  }
}
