import { PlatformError } from './errors';
import { type GetOptions, get, type HttpAnswer } from './http';

const ANSWER_MS = 15_000;

/** Asks for a few bytes while somebody waits: a server that has not sent them by then is not there. */
export async function getInTime(url: string, { signal, ...options }: GetOptions = {}): Promise<HttpAnswer> {
  const limit = new AbortController();
  const giveUp = () => limit.abort();
  const timer = setTimeout(giveUp, ANSWER_MS);
  if (signal?.aborted) giveUp();
  signal?.addEventListener('abort', giveUp);
  try {
    return await get(url, { ...options, signal: limit.signal });
  } catch (error) {
    if (!limit.signal.aborted || signal?.aborted) throw error;
    throw new PlatformError('timeout', `no answer within ${ANSWER_MS / 1000} s: ${url}`);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', giveUp);
  }
}
