import type { CommandSender } from '../elm/exchange';
import { hex } from '../hex';

/** The id that the engine's ECU answers with. */
export const ENGINE_ECU = 0x7e8;

/** An ECU listens on the id 8 below the one it answers with. False when the adapter refuses. */
export async function pinEcu(send: CommandSender, ecu: number): Promise<boolean> {
  const header = await send(`ATSH${hex(ecu - 8)}`, { timeoutMs: 1000 });
  if (header.status !== 'ok') return false;
  const filter = await send(`ATCRA${hex(ecu)}`, { timeoutMs: 1000 });
  return filter.status === 'ok';
}

/** Another app may have set the adapter to hear only what it wanted itself. */
export async function hearAgain(send: CommandSender, pinnedEcu: number | null): Promise<void> {
  await send('ATAR', { timeoutMs: 1000 });
  if (pinnedEcu !== null) await pinEcu(send, pinnedEcu);
}
