import type { CommandSender, ExchangeRecord } from '../elm/exchange';
import { quoteShape } from '../elm/quote';
import { SessionClosedError } from '../elm/session';
import { isAdapter, warmReset } from '../obd/probe';
import type { CanListening } from './canListening';
import type { LinkFeed } from './feed';
import type { Line, LinkRun } from './line';

/** What to do about an adapter that has fallen silent while its link stands. */
export interface SilentAdapterDeps {
  feed: LinkFeed;
  line: Line;
  can: CanListening;
  /** Only a new connection can help. */
  onSilent(gen: number, reason: string): void;
}

export function isSilent({ status, raw }: ExchangeRecord): boolean {
  return status === 'timeout' && raw === '';
}

/** For an adapter that has given no answer: the car may be slow, but not the adapter when it is asked about itself. */
export async function hangs(send: CommandSender): Promise<boolean> {
  return isSilent(await send('ATI', { timeoutMs: 1000 }));
}

/** Ends the run: a new connection wakes most adapters that hang. */
export async function reopen(deps: SilentAdapterDeps, run: LinkRun, reason: string): Promise<never> {
  deps.feed.event('reopen', reason);
  await run.transport.disconnect().catch(() => {});
  run.check();
  deps.onSilent(run.gen, 'adapter silent');
  throw new SessionClosedError();
}

/**
 * For the dozens of questions of a set-up: an adapter that hangs would let each of them time out. It is reopened at the
 * first, once it is known for an adapter.
 */
export function setUpSender(
  deps: SilentAdapterDeps,
  run: LinkRun,
  send: CommandSender,
  isVerified = false,
): CommandSender {
  const { line } = deps;
  let isWatched = isVerified;
  return async (command, options) => {
    let answer = await send(command, options);
    // It has only ended what the adapter was at.
    if (answer.status === 'stopped' && command !== '') answer = await send(command, options);
    isWatched ||= isAdapter(answer);
    // One that hangs here every time may only need longer.
    if (!isWatched || line.hungInSetUp || !isSilent(answer)) return answer;
    if (await hangs(send)) {
      line.hungInSetUp = true;
      await reopen(deps, run, `no answer to ${command} and ATI`);
    }
    return answer;
  };
}

/** Restarts an adapter that lost its settings or stopped answering; on the road one that stays silent is reopened. */
export async function wakeAdapter(deps: SilentAdapterDeps, run: LinkRun, frozen: boolean): Promise<void> {
  const isMoving = frozen || (deps.feed.snapshot.lastSpeed?.raw ?? 0) > 0;
  if (frozen) await examineFrozen(deps, run);
  let answered = await warmReset(run.session.send, isMoving ? 1 : 3);
  run.check();
  if (answered && frozen) deps.can.forgiveFreeze();
  if (!answered && frozen) answered = await tryFullReset(deps, run);
  if (!answered && isMoving) {
    await reopen(deps, run, `no answer to ATWS ${frozen ? 'after the monitor froze' : 'while moving'}`);
  }
}

/** Whether a frozen adapter comes round by itself is worth knowing for the next one. */
async function examineFrozen({ feed }: SilentAdapterDeps, run: LinkRun): Promise<void> {
  await run.sleep(1000);
  const answer = await run.session.send('ATI', { timeoutMs: 1000 });
  run.check();
  if (answer.status === 'timeout') feed.event('frozen', 'ATI: no answer 1 s after the silent stop');
  else noteFrozenAnswer(feed, 'ATI answered 1 s after the silent stop', answer.raw);
}

async function tryFullReset({ feed }: SilentAdapterDeps, run: LinkRun): Promise<boolean> {
  const answer = await run.session.send('ATZ', { timeoutMs: 2000 });
  run.check();
  if (answer.status === 'timeout') {
    feed.event('frozen', 'ATZ: no answer either');
    return false;
  }
  noteFrozenAnswer(feed, 'ATZ answered', answer.raw);
  return true;
}

function noteFrozenAnswer(feed: LinkFeed, what: string, raw: string): void {
  feed.event('frozen', `${what}: ${quoteShape(raw)}`, `${what}: ${JSON.stringify(raw.trim())}`);
}
