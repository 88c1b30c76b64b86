import { observable } from '../../platform/observable';

/**
 * Whether to tell the driver that the app only started when the car was under way, so that the place where it was
 * parked says nothing any more. Only of interest while the trip is recorded.
 */
export class OnTheWay {
  private poseBehind = false;
  private recording = false;
  private readonly shown = observable(false);

  readonly get = this.shown.get;
  readonly subscribe = this.shown.subscribe;

  /** The stored pose lies behind the car. */
  readonly behind = (): void => {
    this.poseBehind = true;
    this.update();
  };

  clear(): void {
    this.poseBehind = false;
    this.update();
  }

  setRecording(recording: boolean): void {
    this.recording = recording;
    this.update();
  }

  private update(): void {
    this.shown.set(this.poseBehind && this.recording);
  }
}
