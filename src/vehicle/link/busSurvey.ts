/*
 * Records CAN traffic for a fixed time while holding the session's lock, so no poll comes in
 * between. Filters are set first, then the monitor is started past the command queue; its text
 * flows through the run's `surveySink` into the collector until a bare line end stops it. The
 * steps that restore the settings run whether or not the survey succeeded.
 */
import { hex } from '../hex';
import type { Clock } from '../linkClock';
import { CanMonitorCollector, type CanSurvey, type IdDigits } from '../monitor/collector';
import {
  idFilter,
  MONITOR_COMMAND_TIMEOUT_MS,
  passFilter,
  START_MONITOR,
  setUpMonitor,
} from '../monitor/commands';
import { type IdSlice, sliceFilter } from '../monitor/idSlice';
import type { LinkRun } from './line';

export interface SurveyRequest {
  /** Null: every id, or those of the slice. */
  ids: number[] | null;
  durationMs: number;
  slice?: IdSlice;
}

const STOP_TIMEOUT_MS = 2000;

/** Listens to the bus for a while with nothing else going on, and sets the adapter back for polling. */
export function surveyBus(
  run: LinkRun,
  clock: Clock,
  idDigits: IdDigits,
  request: SurveyRequest,
): Promise<CanSurvey> {
  const collector = new CanMonitorCollector(idDigits);
  return run.session.exclusive(async send => {
    const ask = (command: string) => send(command, { timeoutMs: MONITOR_COMMAND_TIMEOUT_MS });
    let listening = false;
    const stop = () => {
      listening = false;
      return send('', { timeoutMs: STOP_TIMEOUT_MS });
    };
    try {
      const refused = await setUpMonitor(ask, filtersOf(request, idDigits));
      if (refused) throw new Error(`pass filter ${refused} refused`);
      run.surveySink = (text, rxUs) => collector.push(text, rxUs);
      const startUs = clock.nowUs();
      // Set before the write, so that a failed write or sleep still leads to a stop in the
      // `finally` block.
      listening = true;
      await run.transport.writeRaw?.(START_MONITOR);
      await run.sleep(request.durationMs);
      const answer = await stop();
      collector.push(answer.raw, answer.rxUs);
      collector.end(answer.rxUs);
      return collector.survey((answer.txUs - startUs) / 1000);
    } finally {
      // The stop comes first, and only if still due. A failing step is swallowed, so the later
      // ones run and the survey's own error survives.
      const restore = [
        ...(listening ? [stop] : []),
        () => ask('ATAR'),
        ...(run.pinnedEcu === null ? [] : [() => ask(`ATCRA${hex(run.pinnedEcu!, 3)}`)]),
        () => ask('ATH0'),
      ];
      for (const step of restore) await step().catch(() => {});
      run.surveySink = null;
    }
  });
}

function filtersOf({ ids, slice }: SurveyRequest, idDigits: IdDigits): string[] {
  if (slice) {
    const { id, mask } = sliceFilter(slice, idDigits === 8 ? 29 : 11);
    return [passFilter(id, mask, idDigits)];
  }
  // Mask 0 lets every id pass; an empty list, unlike null, gives no filter.
  return ids ? ids.map(id => idFilter(id, idDigits)) : [passFilter(0, 0, idDigits)];
}
