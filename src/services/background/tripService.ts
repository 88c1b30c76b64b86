import { stringsNow } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { onAppState } from '../../platform/appState';
import { sensorCapture } from '../../platform/modules/sensorCapture';
import { registerTask } from '../../platform/tasks';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { ShareNotice } from '../sharing/positionShareService';
import type { Source } from '../source';

export const TRIP_KEEP_ALIVE_TASK = 'ZelTripKeepAlive';

// It never ends: the system lets the app's script run as long as one of its tasks does.
registerTask(TRIP_KEEP_ALIVE_TASK, () => new Promise(() => {}));

/** By then the system has told whether the service may know the position. */
const LOCATION_CHECK_MS = 2000;

const COPY: Record<ShareNotice | 'trip', [title: TextKey, text: TextKey]> = {
  trip: ['tripNotificationTitle', 'tripNotificationText'],
  gps: ['shareNotificationTitle', 'shareNoticeGps'],
  car: ['shareNotificationTitle', 'shareNoticeCar'],
  uncertain: ['shareNotificationTitle', 'shareNoticeUncertain'],
  waiting: ['shareNotificationTitle', 'shareNoticeWaiting'],
  failed: ['tripNotificationTitle', 'shareNoticeFailed'],
};

export interface TripServiceDeps {
  recorder: Source<Pick<RecorderSnapshot, 'state'>>;
  note(text: string): void;
}

/**
 * Android lets an app go on in the background only under a service with a notification. It runs while a trip is
 * recorded, and its notification also tells how the sharing of the position goes.
 */
export class TripService {
  private recording = false;
  /** What the notification tells, so that a service started again tells the same. */
  private shown: ShareNotice | null = null;

  constructor(private readonly deps: TripServiceDeps) {}

  start(): void {
    this.deps.recorder.subscribe(() => this.followRecorder());
    onAppState(state => {
      // The system may have ended it; started in front, it knows the position again.
      if (state === 'active' && this.recording) void this.setTripService(true);
    });
    this.followRecorder();
  }

  /** Whether the notification took the text. Null stands for the plain one of a trip. */
  updateTripNotification = (kind: ShareNotice | null): boolean => {
    const { title, text, channel } = tripNotificationCopy(kind);
    let isShown = false;
    try {
      isShown = sensorCapture.updateTripService?.(title, text, channel) ?? false;
    } catch (error) {
      console.warn('trip notification', error);
    }
    if (isShown) this.shown = kind;
    return isShown;
  };

  private followRecorder(): void {
    const recording = this.isRecording();
    if (recording === this.recording) return;
    this.recording = recording;
    if (recording) void this.begin();
    else void this.setTripService(false);
  }

  private async begin(): Promise<void> {
    const { note } = this.deps;
    const running = await this.setTripService(true);
    note(`android trip service ${running ? 'running' : 'not started'}`);
    if (!running) return;
    setTimeout(() => {
      if (this.isRecording() && sensorCapture.tripServiceHasLocation?.() === false)
        note('android trip service without location: started in the background');
    }, LOCATION_CHECK_MS);
  }

  /** Whether it runs. */
  private async setTripService(on: boolean): Promise<boolean> {
    try {
      if (on) {
        const { title, text, channel, gps } = tripNotificationCopy(this.shown);
        return (await sensorCapture.startTripService?.(title, text, channel, gps)) ?? false;
      }
      this.shown = null;
      sensorCapture.stopTripService?.();
    } catch (error) {
      console.warn('trip service', error);
    }
    return false;
  }

  private isRecording(): boolean {
    return this.deps.recorder.getSnapshot().state === 'recording';
  }
}

export function tripNotificationCopy(kind: ShareNotice | null) {
  const strings = stringsNow();
  const [title, text] = COPY[kind ?? 'trip'];
  return {
    title: strings[title],
    text: strings[text],
    channel: strings.tripNotificationChannel,
    gps: strings.tripNotificationGps,
  };
}
