import type { Quote } from '../elm/quote';
import { splitLines } from '../elm/replies';
import type { RawSend } from '../elm/session';
import { parseMonitorLine } from './collector';
import { MONITOR_COMMAND_TIMEOUT_MS } from './commands';
import { REOPEN_METHODS, type ReceiveFilter, type ReopenMethod, type WriteNote } from './receiveFilter';

/** What a short listen heard. */
export interface Heard {
  wanted: number;
  other: number;
  /** The monitor gave its prompt when stopped. */
  stopped: boolean;
}

/** A way of opening the filter must hear this share of what the open filter lets through. */
const SHARE_TO_PASS = 0.3;
const COUNTED_MONITOR = 'STM 20';

/**
 * Finds out which way of reopening the pinned receive filter works on this adapter: each is tried after a pin
 * and must hear the wanted ids again. "no-verdict": the bus was silent all along. "failed": no setup possible.
 */
export async function tryReopening(
  filter: ReceiveFilter,
  rawSend: RawSend,
  listen: () => Promise<Heard>,
  note: WriteNote,
): Promise<'chosen' | 'no-verdict' | 'failed'> {
  const parts: ((quote: Quote) => string)[] = [];
  const counts: Record<ReopenMethod, number> = { bare: 0, wildcard: 0, setup: 0 };
  const garbled = new Set<ReopenMethod>();

  const open = await listen();
  parts.push(() => `setup ${heardText(open)}`);
  await filter.pin(rawSend, true);
  const pinned = await listen();
  parts.push(() => `pinned ${heardText(pinned)}`);

  for (const method of ['wildcard', 'bare'] as const) {
    const command = filter.command(method);
    const answer = await rawSend(command, MONITOR_COMMAND_TIMEOUT_MS, true);
    const heard = await listen();
    if (answer.status === 'ok') counts[method] = heard.wanted;
    // Some adapters drop the pass filters together with the receive filter.
    if (heard.other > heard.wanted) garbled.add(method);
    parts.push(quote => `${command} ${quote(answer.raw)} ${heardText(heard)}`);
    await filter.pin(rawSend, true);
  }

  if (!(await filter.setUp(rawSend))) return 'failed';
  const again = await listen();
  counts.setup = again.wanted;
  parts.push(() => `setup again ${heardText(again)}`);
  parts.push(await tryCountedMonitor(rawSend));

  const best = Math.max(open.wanted, counts.setup);
  const enough = Math.max(1, SHARE_TO_PASS * best);
  let verdict = 'nothing heard with the filter open: no verdict';
  if (best > 0) {
    filter.method = REOPEN_METHODS.find(way => !garbled.has(way) && counts[way] >= enough) ?? 'setup';
    verdict = `opens by ${filter.methodName()} from now on`;
    if (pinned.wanted >= enough) verdict += "; the pinned filter doesn't stop the monitor";
  }
  note(quote => `filter test: ${parts.map(part => part(quote)).join(', ')} → ${verdict}`);
  filter.pinned = false;
  return best > 0 ? 'chosen' : 'no-verdict';
}

function heardText({ wanted, other, stopped }: Heard): string {
  return `${wanted}${other > 0 ? `+${other} other` : ''}${stopped ? '' : ' (no prompt)'}`;
}

/** Whether the chip can end the monitor by itself after a number of frames; only for the log. */
async function tryCountedMonitor(rawSend: RawSend): Promise<(quote: Quote) => string> {
  const answer = await rawSend(COUNTED_MONITOR, 1500, true);
  if (answer.status === 'timeout') {
    // It still waits for its frames, and would take the next command for its end.
    await rawSend('', MONITOR_COMMAND_TIMEOUT_MS, true);
  }
  const frames = splitLines(answer.raw).filter(
    line => parseMonitorLine(line, 3) ?? parseMonitorLine(line, 8),
  ).length;
  if (answer.status === 'ok' && !answer.raw.includes('?') && frames > 0) {
    const tookMs = Math.round((answer.rxUs - answer.txUs) / 1000);
    return () => `STM n accepted (${frames} frames in ${tookMs} ms)`;
  }
  return quote => `STM n ${quote(answer.raw)}`;
}
