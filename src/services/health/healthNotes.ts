/*
 * Turns launch facts, the last run's final state and the system's reports into text, without
 * keeping any state. AppHealth writes the lines into the trip log and reuses some of them in its
 * lost trip report. Values that are not known are mostly left out: each function collects its
 * parts, drops the empty ones and joins the rest. Durations and times go through two shared
 * helpers so that they read alike.
 */
import type { HealthReport, LaunchInfo, PreviousRun } from '../../platform/modules/sensorCapture';

/*
 * How runs of the app began and ended, in one English line each for the trip log.
 */

export function launchNote({ inBackground, reasons }: LaunchInfo, secondsAgo: number): string {
  // Reasons are told for a launch in the background only, even if some were collected.
  const why = inBackground && reasons.length > 0 ? ` (${reasons.join(', ')})` : '';
  const where = inBackground ? 'in the background' : 'in front';
  return `app launched ${Math.round(secondsAgo)} s before this, ${where}${why}`;
}

export function previousRunNote(previous: PreviousRun, launchWallMs: number): string {
  const { wallMs, appState, context, thermal, memoryWarnings: warnings, willTerminateWallMs } = previous;
  // The order here is the order in the line. Parts with nothing to tell stay empty strings and are
  // filtered out before joining, so no stray commas remain.
  const parts = [
    `previous run: last seen ${duration(launchWallMs - wallMs)} before this launch`,
    appState,
    context,
    memoryText(previous),
    thermal && thermal !== 'nominal' ? `thermal ${thermal}` : '',
    warnings > 0 ? `${warnings} memory warning${warnings > 1 ? 's' : ''}` : '',
  ];
  // Compared with undefined, since only a missing time means that no end was announced.
  const end =
    willTerminateWallMs === undefined
      ? 'ended without notice'
      : `the OS said it would end it ${duration(willTerminateWallMs - wallMs)} after`;
  return `${parts.filter(part => part !== '').join(', ')}; ${end}`;
}

/** The driver lost a part of a trip, and the system had not said a word. */
export function endedMidTrip({ context, willTerminateWallMs }: PreviousRun): boolean {
  // Tests the beginning only, because the trip's id may follow the state.
  return context.startsWith('recording') && willTerminateWallMs === undefined;
}

/** What is known of the memory; empty when nothing is. */
export function memoryText({ footprintMb, headroomMb }: { footprintMb: number; headroomMb: number }): string {
  const parts = [
    isKnown(footprintMb) ? `${Math.round(footprintMb)} MB` : '',
    isKnown(headroomMb) ? `${Math.round(headroomMb)} MB to spare` : '',
  ];
  return parts.filter(part => part !== '').join(', ');
}

/**
 * A negative or non-finite number stands for unknown, while 0 is a known value. With 310.4 and -1
 * memoryText gives "310 MB".
 */
const isKnown = (megabytes: number) => Number.isFinite(megabytes) && megabytes >= 0;

export function reportNote(report: HealthReport): string {
  switch (report.kind) {
    case 'exits': {
      const counts = [
        ...exitCounts('in front', report.foreground),
        ...exitCounts('background', report.background),
      ];
      // When all counts are 0 both lists are empty, and the line says "none".
      return `iOS exits ${utc(report.fromMs)} to ${utc(report.toMs)}: ${counts.join(', ') || 'none'}`;
    }
    case 'crash': {
      const { signal, exceptionType, exceptionCode, terminationReason, build } = report;
      const details = [
        signal && `signal ${signal}`,
        exceptionType && `exception type ${exceptionType}`,
        exceptionCode && `code ${exceptionCode}`,
        terminationReason && `"${terminationReason}"`,
        build && `build ${build}`,
      ];
      // Fields that are absent leave undefined in the list, and the filter takes them out.
      return `iOS crash report ${utc(report.atMs)}: ${details.filter(Boolean).join(', ') || 'no detail'}`;
    }
    case 'hang':
      return `iOS hang report ${utc(report.atMs)}: ${report.seconds.toFixed(1)} s`;
    case 'cpu': {
      const [used, sampled] = [report.cpuSeconds, report.sampledSeconds].map(Math.round);
      return `iOS CPU report ${utc(report.atMs)}: ${used} s of CPU in ${sampled} s`;
    }
    case 'exit': {
      const { atMs, reason, importance, pssMb, rssMb, description } = report;
      // Compared with undefined, so a measured 0 is still written.
      const pss = pssMb === undefined ? '' : `, ${Math.round(pssMb)} MB PSS`;
      const rss = rssMb === undefined ? '' : `, ${Math.round(rssMb)} MB RSS`;
      const more = description ? `; ${description}` : '';
      return `Android exit ${utc(atMs)}: ${reason}, ${importance}${pss}${rss}${more}`;
    }
  }
}

/** "memoryPressureExit" reads "memory pressure exit". */
function exitCounts(where: string, counts: Record<string, number>): string[] {
  return Object.entries(counts)
    .filter(([, count]) => count > 0)
    .map(([reason, count]) => {
      // Puts a space at each step from a small to a capital letter, then lowers all: "badAccess"
      // becomes "bad access".
      const words = reason.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase();
      return `${where} ${words} ${count}`;
    });
}

/** A clock that was set in between makes it negative. */
function duration(ms: number): string {
  const seconds = ms / 1000;
  if (!Number.isFinite(seconds)) return '?';
  // The limits apply to the size without the sign, so -60,000 ms reads "-60 s". 119 s stay
  // seconds, 120 s read "2 min" and 7200 s read "2.0 h".
  if (Math.abs(seconds) < 120) return `${Math.round(seconds)} s`;
  if (Math.abs(seconds) < 7200) return `${Math.round(seconds / 60)} min`;
  return `${(seconds / 3600).toFixed(1)} h`;
}

/** Writes a time to the minute. */
function utc(ms: number): string {
  // The first 16 characters end with the minutes, so seconds are cut off and not rounded: 07:13:25
  // reads 07:13. The time must be a valid date, since toISOString throws on others.
  return `${new Date(ms).toISOString().slice(0, 16).replace('T', ' ')} UTC`;
}
