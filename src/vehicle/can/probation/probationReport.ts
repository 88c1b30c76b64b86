/*
 * Flattens the outcome of one check of a car's CAN speed into a list of named attributes. The
 * listening windows are summed up first, because the frame rates of the ids divide by the seconds
 * listened. Shares and times are rounded on the way, and a missing reason becomes an empty text.
 */
import { hex } from '../../hex';
import type { CanWindow } from '../../monitor/frames';
import { percent, type ReportAttributes, whole } from '../carReports';
import type { CanProfile } from '../profiles/carProfile';
import { OPENDBC_COMMIT } from '../profiles/signalDatabase';
import { canSpeedFrom } from '../speed/canSpeedAverager';
import type { ProbationReason, ProbationStats } from './speedProbation';

/** What one check of a car's CAN speed showed. */
export interface ProbationReport {
  outcome: 'pass' | 'fail' | 'aborted';
  reason: ProbationReason | 'late polls' | null;
  profile: CanProfile;
  stats: ProbationStats;
  durationS: number;
  /** How often each id was heard. */
  frames: Map<number, number>;
  windows: Pick<CanWindow, 'startUs' | 'endUs'>[];
  latePolls: number;
}

export function probationReportAttributes(
  report: ProbationReport,
  protocol: string,
  adapterModel: string,
): ReportAttributes {
  const { outcome, reason, profile, stats, frames, windows } = report;
  const listening = listeningOf(windows);
  return {
    feature: 'can-probation',
    outcome,
    make: profile.make,
    profile: profile.key,
    opendbc: OPENDBC_COMMIT,
    reason: reason ?? '',
    dbc_only: profile.dbcOnly ? 'yes' : 'no',
    speed_from: canSpeedFrom(profile),
    protocol,
    adapter_model: adapterModel,
    ids: idRates(profile, frames, listening.seconds),
    scale_pct: percent(stats.scale),
    spread_pct: percent(stats.spread),
    correlation_pct: percent(stats.correlation),
    range_kph: whole(stats.rangeKph),
    scale_pairs: stats.scalePairs,
    stand_pairs: stats.standPairs,
    stand_pct: percent(stats.standShare),
    wheel_off_pct: percent(stats.wheelOff),
    duration_s: report.durationS,
    break_p50_ms: percentile(listening.breaksMs, 0.5),
    break_p90_ms: percentile(listening.breaksMs, 0.9),
    listen_pct: percent(Math.round(100 * listening.share) / 100),
    late_polls: report.latePolls,
  };
}

/** A longer break is no break between two polls. */
const LONGEST_BREAK_US = 3_000_000;

function listeningOf(windows: ProbationReport['windows']) {
  const listenedUs = windows.reduce((sum, { startUs, endUs }) => sum + endUs - startUs, 0);
  // After slice(1) the index lags by one, so windows[i] is the window before. Windows of 0 to
  // 200,000 µs and 500,000 to 700,000 µs give one break of 300 ms. Overlaps and breaks of 3 s or
  // more are dropped.
  const breaksMs = windows
    .slice(1)
    .map(({ startUs }, i) => startUs - windows[i].endUs)
    .filter(breakUs => breakUs > 0 && breakUs < LONGEST_BREAK_US)
    .map(breakUs => breakUs / 1000);
  // The span runs from the first start to the last end, so windows must come in order of time. It
  // includes the long breaks that breaksMs leaves out: the two windows above give 400,000 /
  // 700,000, or 0.57.
  const spanUs = windows.length > 0 ? windows.at(-1)!.endUs - windows[0].startUs : 0;
  return { seconds: listenedUs / 1_000_000, breaksMs, share: spanUs > 0 ? listenedUs / spanUs : 0 };
}

/** "202:49 215:51": the profile's ids that were heard, and their frames per second of listening. */
function idRates({ ids }: CanProfile, frames: Map<number, number>, seconds: number): string {
  return [...frames]
    .filter(([id]) => ids.has(id))
    .sort(([a], [b]) => a - b)
    .map(([id, count]) => `${hex(id)}:${seconds > 0 ? Math.round(count / seconds) : 0}`)
    .join(' ');
}

function percentile(values: number[], p: number): number {
  const sorted = [...values].sort((a, b) => a - b);
  // Takes a value from the list without interpolating: of ten values, 0.9 picks index 9, the
  // largest. An empty list gives index −1, hence undefined and then 0.
  return Math.round(sorted[Math.min(sorted.length - 1, Math.floor(p * sorted.length))] ?? 0);
}
