import type { ExchangeRecord } from '../elm/exchange';
import { hex } from '../hex';
import type { IdDigits } from './collector';

/** Starts an STN chip's monitor. It answers nothing; any character ends it. */
export const START_MONITOR = 'STM\r';

export const MONITOR_COMMAND_TIMEOUT_MS = 1000;

type Ask = (command: string) => Promise<ExchangeRecord>;

/** An id and its mask, as the pass filters of an STN chip take them. */
export function passFilter(id: number, mask: number, idDigits: IdDigits): string {
  return `${hex(id, idDigits)},${hex(mask, idDigits)}`;
}

/** Lets through one id alone. */
export function idFilter(id: number, idDigits: IdDigits): string {
  return passFilter(id, idDigits === 3 ? 0x7ff : 0x1fffffff, idDigits);
}

/** Headers on, receive filter open, listening without acknowledging; then the filters. Gives the one refused. */
export async function setUpMonitor(ask: Ask, filters: string[]): Promise<string | null> {
  await ask('ATH1');
  await ask('ATAR');
  await ask('STCMM0');
  for (const filter of filters) {
    // Older and newer firmware know the command by different names.
    const taken =
      (await ask(`STFPA${filter}`)).status === 'ok' || (await ask(`STFAP${filter}`)).status === 'ok';
    if (!taken) return filter;
  }
  return null;
}
