import type { KvStore } from '../../../platform/kvStore';
import { getNamed, isFlag, isRecordOf, isText, orNull } from '../../../platform/records';
import type { CanFrame, CanWindow } from '../../monitor/frames';
import type { SpeedSample } from '../../obd/samples';
import type { CarBus } from '../carBus';
import { type CarReports, reportOnce } from '../carReports';
import { LatePollGuard } from '../latePollGuard';
import type { CanProfile } from '../profiles/carProfile';
import { speedKey } from '../profiles/foundSpeed';
import type { CanSpeedSample } from '../speed/canSpeedAverager';
import { type ProbationReport, probationReportAttributes } from './probationReport';
import { BRIEF_PROBATION, type ProbationVerdict, SpeedProbation } from './speedProbation';

export const CAN_PROBATION_KEY = 'vehicleLink.canProbation';
export const CAN_PROBATION_REPORTED_KEY = 'vehicleLink.canProbationReported';

export type CanProbationStatus =
  | { state: 'idle' }
  /** Being compared with OBD speed. */
  | { state: 'checking'; profile: string }
  | { state: 'passed'; profile: string }
  | { state: 'failed'; profile: string; reason: string }
  /** Listening delayed the OBD polls, or this is another car than it seemed: no more of it on this drive. */
  | { state: 'aborted'; profile: string };

export interface CanProbationDeps {
  bus: CarBus;
  nowUs(): number;
  /** Every sample read from the CAN bus. */
  onCanSpeed(listener: (sample: CanSpeedSample) => void): () => void;
  /** The CAN speed has proved right and may be used. */
  promote(): void;
  store: KvStore;
  reports: CarReports;
  note(text: string): void;
  onStatus?(status: CanProbationStatus): void;
}

/** What is remembered of a car. */
interface StoredVerdict {
  profile: string;
  pass: boolean;
  reason: string | null;
}

const isVerdict = isRecordOf({ profile: isText, pass: isFlag, reason: orNull(isText) });

/** One check of one car's CAN speed. */
interface Run {
  check: SpeedProbation;
  profile: CanProfile;
  vin: string | null;
  /** The car is taken for another, whose memory it must not spoil. */
  isAssumed: boolean;
  startUs: number;
  late: LatePollGuard;
  frames: Map<number, number>;
  windows: Pick<CanWindow, 'startUs' | 'endUs'>[];
}

/**
 * Decides for each car whether the speed read from its CAN bus may stand in for the OBD speed. Until it has proved
 * right on the road, the link stays on OBD speed; the verdict is remembered.
 */
export class CanProbation {
  private current: CanProbationStatus = { state: 'idle' };
  private run: Run | null = null;
  private off: (() => void)[] = [];

  constructor(private readonly deps: CanProbationDeps) {}

  get status(): CanProbationStatus {
    return this.current;
  }

  start(): void {
    if (this.off.length > 0) return;
    const { bus, onCanSpeed } = this.deps;
    this.off = [
      bus.onSpeed(sample => this.onObd(sample)),
      onCanSpeed(sample => this.run?.check.addCan(sample)),
      bus.onFrames(frames => this.count(frames)),
      bus.onWindow(({ startUs, endUs }) => this.run?.windows.push({ startUs, endUs })),
    ];
  }

  stop(): void {
    for (const off of this.off) off();
    this.off = [];
    this.run = null;
    this.enter({ state: 'idle' });
  }

  /** Whether the present car's speed, read this way, has proved right. */
  hasPassed(profileKey: string): boolean {
    return this.verdictOn(profileKey)?.pass === true;
  }

  /** Gives every car that failed another chance. */
  forgetFailed(): void {
    const passed = Object.entries(this.stored()).filter(([, verdict]) => verdict?.pass);
    this.deps.store.setJson(CAN_PROBATION_KEY, Object.fromEntries(passed));
  }

  /** Whether CAN speed read this way may be used at once. If not, `promote` follows when it has proved right. */
  admit(profile: CanProfile): boolean {
    const { bus, note, nowUs } = this.deps;
    const { key } = profile;
    this.run = null;
    if (bus.emulated()) {
      bus.setTrusted(true);
      note(`can probation: ${key} not needed, an emulated adapter`);
      this.enter({ state: 'passed', profile: key });
      return true;
    }
    const known = this.verdictOn(key);
    const isAssumed = bus.isAssumed();
    const isRepeat = known?.pass === true && isAssumed;
    if (known?.pass && !isRepeat) {
      bus.setTrusted(true);
      this.enter({ state: 'passed', profile: key });
      return true;
    }
    bus.setTrusted(false);
    if (known && !isRepeat) {
      const reason = known.reason ?? '';
      note(`can probation: ${key} failed on an earlier drive (${reason}), OBD speed stays`);
      this.refuse(key, reason);
      return false;
    }
    this.run = {
      check: new SpeedProbation(isRepeat ? BRIEF_PROBATION : undefined),
      profile,
      vin: bus.vin(),
      isAssumed,
      startUs: nowUs(),
      late: new LatePollGuard(),
      frames: new Map(),
      windows: [],
    };
    note(`can probation: checking ${key} against OBD speed, the navigator stays on OBD`);
    this.enter({ state: 'checking', profile: key });
    return false;
  }

  private onObd(sample: SpeedSample): void {
    const { run } = this;
    if (!run || sample.source === 'can') return;
    // The car has changed, and nothing heard of the next one has ended this check yet.
    if (run.vin !== this.deps.bus.vin()) return;
    if (run.late.add(sample)) {
      this.abort(run);
      return;
    }
    run.check.addObd(sample.tUs, sample.raw);
    if (run.check.verdict) this.decide(run, run.check.verdict);
  }

  private count(frames: CanFrame[]): void {
    const counts = this.run?.frames;
    if (counts) for (const { id } of frames) counts.set(id, (counts.get(id) ?? 0) + 1);
  }

  private decide(run: Run, { pass, reason, stats }: ProbationVerdict): void {
    const { bus, store, note, promote } = this.deps;
    const { key } = run.profile;
    this.run = null;
    if (run.isAssumed && !pass) {
      note(`can probation: ${key} is not this car's (${reason}); OBD speed stays this drive`);
      this.leave(key);
      return;
    }
    if (run.vin !== null) {
      const verdict: StoredVerdict = { profile: key, pass, reason };
      store.setJson(CAN_PROBATION_KEY, { ...this.stored(), [run.vin]: verdict });
    }
    const { scale, spread, correlation, scalePairs } = stats;
    const figures =
      `scale ${scale.toFixed(3)}, spread ${spread.toFixed(3)}, ` +
      `r ${correlation.toFixed(4)}, ${scalePairs} pairs`;
    if (pass) {
      bus.setTrusted(true);
      promote();
      note(`can probation: ${key} passed (${figures})`);
      this.enter({ state: 'passed', profile: key });
    } else {
      note(`can probation: ${key} failed: ${reason} (${figures}), OBD speed stays`);
      this.refuse(key, reason ?? '');
    }
    this.report(run, { outcome: pass ? 'pass' : 'fail', reason, stats });
  }

  private abort(run: Run): void {
    const { late } = run.late;
    this.run = null;
    this.deps.note(
      `can probation: stopped, ${late} polls over 2 s late while moving; OBD speed stays this drive`,
    );
    this.leave(run.profile.key);
    this.report(run, { outcome: 'aborted', reason: 'late polls', stats: run.check.stats() });
  }

  /** The next drive may try again. */
  private leave(key: string): void {
    this.deps.bus.listen(null);
    this.enter({ state: 'aborted', profile: key });
  }

  /** Listening ends first: whoever hears of the refusal may want to listen to something else. */
  private refuse(key: string, reason: string): void {
    this.deps.bus.listen(null);
    this.enter({ state: 'failed', profile: key, reason });
  }

  private report(run: Run, result: Pick<ProbationReport, 'outcome' | 'reason' | 'stats'>): void {
    const { bus, reports, nowUs } = this.deps;
    const { outcome, reason } = result;
    const { profile, frames, windows, startUs, late } = run;
    const durationS = Math.round((nowUs() - startUs) / 1_000_000);
    const report = { ...result, profile, durationS, frames, windows, latePolls: late.late };
    reportOnce(this.deps, CAN_PROBATION_REPORTED_KEY, [profile.key, outcome, reason ?? ''], {
      message: `can probation: ${outcome} ${profile.key}`,
      attributes: probationReportAttributes(report, bus.protocol(), reports.adapterModel()),
    });
  }

  private enter(status: CanProbationStatus): void {
    this.current = status;
    this.deps.onStatus?.(status);
  }

  private verdictOn(profileKey: string): StoredVerdict | null {
    const vin = this.deps.bus.vin();
    const verdict = vin === null ? undefined : this.stored()[vin];
    return verdict && speedKey(verdict.profile) === speedKey(profileKey) ? verdict : null;
  }

  private stored(): Record<string, StoredVerdict | undefined> {
    return getNamed(this.deps.store, CAN_PROBATION_KEY, isVerdict);
  }
}
