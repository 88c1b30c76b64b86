import { Emitter } from '../../platform/emitter';

/**
 * Whether to tell the driver that the app only started when the car was under way, so that the place where it was
 * parked says nothing any more. Only of interest while the trip is recorded.
 */
export class OnTheWay {
  private poseBehind = false;
  private recording = false;
  private shown = false;
  private readonly changes = new Emitter<[]>();

  get = (): boolean => this.shown;

  subscribe = (listener: () => void): (() => void) => this.changes.on(listener);

  /** The stored pose lies behind the car. */
  behind(): void {
    this.poseBehind = true;
    this.update();
  }

  clear(): void {
    this.poseBehind = false;
    this.update();
  }

  setRecording(recording: boolean): void {
    this.recording = recording;
    this.update();
  }

  private update(): void {
    const shown = this.poseBehind && this.recording;
    if (shown === this.shown) return;
    this.shown = shown;
    this.changes.emit();
  }
}
