import type { CommandSender, ExchangeRecord } from '../elm/exchange';
import { compact } from '../elm/replies';
import { hex } from '../hex';
import { parseVin } from './answers';
import { ENGINE_ECU, pinEcu } from './pinnedEcu';

export interface VinRead {
  vin: string | null;
  /** "ok", or what came instead of a VIN. */
  reply: string;
}

/**
 * Reads the VIN. It sits in the engine ECU; with another one pinned, the adapter is set to the engine's for
 * one question and back.
 */
export async function readVin(send: CommandSender, pinnedEcu: number | null): Promise<VinRead> {
  const notes: string[] = [];
  const ask = async () => {
    const answer = await send('0902', { timeoutMs: 5000 });
    const vin = answer.status === 'ok' ? parseVin(answer.lines) : null;
    if (!vin) notes.push(replyShape(answer));
    return vin;
  };

  let vin: string | null = null;
  if (pinnedEcu === null || pinnedEcu === ENGINE_ECU) {
    vin = await ask();
  } else {
    if (await pinEcu(send, ENGINE_ECU)) vin = await ask();
    else notes.push(`${hex(ENGINE_ECU)} not addressed`);
    // Both commands in any case: polling depends on the pin.
    await send(`ATSH${hex(pinnedEcu - 8)}`, { timeoutMs: 1000 });
    await send(`ATCRA${hex(pinnedEcu)}`, { timeoutMs: 1000 });
    vin ??= await ask();
  }
  return { vin, reply: vin ? 'ok' : notes.join(' / ') };
}

/** What an answer looked like, short enough for a note and without a readable VIN. */
export function replyShape(record: ExchangeRecord): string {
  if (record.status === 'timeout') return 'timeout';
  const statusText = record.status.replaceAll('-', '').toUpperCase();
  const shapes = record.lines
    .map(line => line.replace(/\s+/g, ''))
    .filter(line => compact(line) !== statusText)
    .map(line => (line.length > 8 ? `${line.slice(0, 8)}…(${line.length})` : line));
  return [record.status, ...shapes].join(' ');
}
