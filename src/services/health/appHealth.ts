/*
 * Samples memory, processor use and heat on a timer and passes each sample to the recorder as a
 * row. On start it also sends a report if the previous run broke off while recording. The launch
 * facts are taken once in the constructor and serve the running time, that report and the notes.
 * Notes about the launch wait for tripStarted. The system's own reports are fetched once and
 * shared between the lost trip report and the first trip's notes, whichever asks first.
 */
import { getAppState } from '../../platform/appState';
import { nowUs } from '../../platform/clock';
import {
  type HealthReport,
  type LaunchInfo,
  type PreviousRun,
  type ProcessStats,
  sensorCapture,
} from '../../platform/modules/sensorCapture';
import { reports } from '../../platform/reports';
import type { AppStatsRow } from '../../triplog/rows';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import { THERMAL_CODES } from '../../triplog/ulog/codes';
import { endedMidTrip, launchNote, memoryText, previousRunNote, reportNote } from './healthNotes';

export const APP_STATS_EVERY_MS = 5000;
/** Later the reason explains something else than the launch. */
export const WOKEN_WITHIN_S = 60;
/** The system dates the end of a run a little before its last sign of life. */
const REPORT_SLACK_MS = 10_000;

export interface AppHealthDeps {
  recorder: {
    getSnapshot(): {
      state: RecorderSnapshot['state'];
      current: Pick<NonNullable<RecorderSnapshot['current']>, 'id'> | null;
    };
    appStats(row: AppStatsRow): void;
    note(text: string): void;
  };
}

/**
 * Makes it visible when the system ends the app during a drive: memory, processor and app state go into the trip log every
 * few seconds, and the next run tells how this one ended.
 */
export class AppHealth {
  private readonly launch: LaunchInfo;
  /**
   * Ends the sampling; while set, it also keeps a second start from doing anything.
   */
  private halt: (() => void) | null = null;
  /**
   * The last sample that succeeded, for the text of a memory warning; null until the first one
   * arrives.
   */
  private stats: ProcessStats | null = null;
  private processor: { cpuS: number; tUs: number } | null = null;
  /**
   * Null means not fetched yet; an empty list means fetched, with nothing to tell.
   */
  private osReports: HealthReport[] | null = null;
  private previousTold = false;

  constructor(private readonly deps: AppHealthDeps) {
    const launch = sensorCapture.launchInfo();
    // Copied because woken adds to the reasons, and the module's own list must stay as it is.
    this.launch = { ...launch, reasons: [...launch.reasons] };
  }

  start(): void {
    if (this.halt) return;
    const { previous } = this.launch;
    if (previous && endedMidTrip(previous)) this.reportLostTrip(previous);
    const warnings = sensorCapture.addListener('onMemoryWarning', ({ level }) => this.noteWarning(level));
    const timer = setInterval(() => void this.poll(), APP_STATS_EVERY_MS);
    this.halt = () => {
      warnings.remove();
      clearInterval(timer);
    };
    // The first sample comes at once, not after five seconds, and gives the next one something to
    // compare its processor time with.
    void this.poll();
  }

  stop(): void {
    this.halt?.();
    this.halt = null;
  }

  /** The car started the app. */
  woken(reason: string): void {
    const { inBackground, reasons } = this.launch;
    // Reasons matter only for a launch in the background. One that comes after the first trip note
    // shows up in later trips only.
    if (inBackground && this.runningS() <= WOKEN_WITHIN_S && !reasons.includes(reason)) reasons.push(reason);
  }

  tripStarted(): void {
    const { recorder } = this.deps;
    const { previous, wallMs } = this.launch;
    // Goes into every trip, with the age of the launch at that moment; what follows is for the
    // first trip alone.
    recorder.note(launchNote(this.launch, this.runningS()));
    if (this.previousTold) return;
    this.previousTold = true;
    if (previous) recorder.note(previousRunNote(previous, wallMs));
    for (const report of this.takeReports()) recorder.note(reportNote(report));
  }

  private reportLostTrip(previous: PreviousRun): void {
    const { wallMs, inBackground, reasons } = this.launch;
    // Only exits and crashes date the end of a single run. With a last sign of life at 100 s, a
    // report from 90 s on counts and an older one belongs to an earlier run.
    const ends = this.takeReports().filter(
      report =>
        (report.kind === 'exit' || report.kind === 'crash') &&
        report.atMs >= previous.wallMs - REPORT_SLACK_MS,
    );
    // The first match in the system's order names the cause; with no match the tag reads
    // "unreported".
    const [end] = ends;
    const { appState, thermal, memoryWarnings } = previous;
    const message = 'app ended mid-trip without notice';
    reports.message(message, {
      level: 'warning',
      fingerprint: [message],
      tags: { ended_by: end?.kind === 'exit' ? end.reason : (end?.kind ?? 'unreported') },
      extra: {
        appState,
        thermal,
        memoryWarnings,
        footprintMb: Math.round(previous.footprintMb),
        headroomMb: Math.round(previous.headroomMb),
        secondsBeforeLaunch: Math.round((wallMs - previous.wallMs) / 1000),
        launchedInBackground: inBackground,
        launchReasons: reasons.join(','),
        osReports: ends.map(reportNote).join('; '),
      },
    });
  }

  private noteWarning(level: string): void {
    const memory = this.stats ? memoryText(this.stats) : '';
    this.deps.recorder.note(
      `app memory warning${level && ` (${level})`}${memory && `; ${memory} at the last check`}`,
    );
  }

  private async poll(): Promise<void> {
    const { recorder } = this.deps;
    const { state, current } = recorder.getSnapshot();
    const appState = getAppState();
    let stats: ProcessStats;
    try {
      // The context has the form "recording abc", or just the state without a trip. endedMidTrip
      // looks for that beginning, so the two must change together.
      stats = await sensorCapture.processStats(appState, current ? `${state} ${current.id}` : state);
    } catch (error) {
      console.warn('app health', error);
      // A failed sample writes no row and keeps the old base, so the next percentage covers the
      // whole gap.
      return;
    }
    // Read after the answer, so that the time belongs to the figures and not to the question.
    const tUs = nowUs();
    const { footprintMb, headroomMb, cpuS, thermal, lowPower } = stats;
    recorder.appStats({
      timestampUs: tUs,
      footprintMb,
      headroomMb,
      cpuPct: this.processorPct(cpuS, tUs),
      thermal: THERMAL_CODES.find(known => known === thermal) ?? 'nominal',
      appState,
      lowPower,
    });
    this.stats = stats;
    // Replaced only after the row is made, because processorPct compares with the sample before.
    this.processor = { cpuS, tUs };
  }

  /** Since the last measurement; NaN when that is unknown. */
  private processorPct(cpuS: number, tUs: number): number {
    const before = this.processor;
    if (!before || tUs <= before.tUs) return Number.NaN;
    // Processor seconds per second passed: from 0 to 0.5 s within 5,000,000 µs gives 100 * 0.5 / 5
    // = 10.
    return (100 * (cpuS - before.cpuS)) / ((tUs - before.tUs) / 1e6);
  }

  private runningS(): number {
    // Uses the monotonic clock, so setting the wall clock does not disturb it.
    return (nowUs() - this.launch.uptimeUs) / 1e6;
  }

  /** The system hands each report over once. */
  private takeReports(): HealthReport[] {
    this.osReports ??= sensorCapture.takeHealthReports();
    return this.osReports;
  }
}
