import type { EngineStateMachine } from '../obd/engineState';
import { readVin } from '../obd/vin';
import type { LinkFeed } from './feed';
import type { LinkRun } from './line';
import type { VehicleInfo } from './linkSnapshot';
import type { LinkMemory } from './memory';

/** Many cars tell their VIN only some time after the engine has started. */
const RETRY_DELAYS_MS = [5000, 10_000, 15_000, 30_000, 60_000, 120_000];
const ENGINE_CHECK_MS = 1000;

/** Why a car's VIN is not its own reading. */
export function vinNote(vehicle: VehicleInfo, reply: string | null, protocolNumber: number | null): string {
  const start = `not read (0902: ${reply ?? 'not asked'})`;
  return vehicle.vin
    ? `${start}; the last car on protocol ${protocolNumber}: ${vehicle.vin}`
    : `${start}; a car not seen on this protocol`;
}

/** Asks for the VIN again beside the polls, until it comes, the tries are used up or the car is set up anew. */
export async function retryVin(deps: {
  feed: LinkFeed;
  memory: LinkMemory;
  engine: EngineStateMachine;
  run: LinkRun;
  initSeq: number;
  protocolNumber: number | null;
}): Promise<void> {
  const { feed, memory, engine, run, initSeq, protocolNumber } = deps;
  /** Without an engine speed, as in electric cars, the ignition has to do. */
  const isRunning = () =>
    engine.state === 'engine-running' || (!run.poller?.tellsRpm && engine.state === 'engine-off');
  const isStale = () => run.session.isClosed || run.initSeq !== initSeq || !run.poller;
  let lastReply = 'not asked';
  for (const [i, delayMs] of RETRY_DELAYS_MS.entries()) {
    await run.sleep(delayMs);
    while (!isStale() && !isRunning()) await run.sleep(ENGINE_CHECK_MS);
    if (isStale()) return;
    const { vin, reply } = await run.session
      .exclusive(send => readVin(send, run.pinnedEcu))
      .catch(error => ({ vin: null, reply: `failed: ${error.message}` }));
    const { vehicle } = feed.snapshot;
    if (isStale() || !vehicle) return;
    if (vin) {
      const { vinSource: _, ...reading } = vehicle;
      const notAssumed = vehicle.vin !== null && vehicle.vin !== vin;
      const identified = memory.identifyCar({ ...reading, vin }, protocolNumber);
      feed.event('vin', `read on retry ${i + 1}${notAssumed ? ', not the car assumed' : ''}`);
      feed.update({ vehicle: identified });
      return;
    }
    lastReply = reply;
  }
  feed.event('vin', `not read after ${RETRY_DELAYS_MS.length} retries (last 0902: ${lastReply})`);
  const { vehicle } = feed.snapshot;
  if (vehicle && !vehicle.vin) feed.update({ vehicle: { ...vehicle, vinSource: 'missing' } });
}
