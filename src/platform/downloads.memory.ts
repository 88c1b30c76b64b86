import { sizeOf, store } from './files.memory';
import { receive } from './store/receive';
import { downloadsOver } from './store/transfers';

interface Faults {
  /** The connection breaks after so many bytes of an answer; with `hangs` it falls silent. */
  cutAfter?: number;
  hangs?: boolean;
  /** Instead of 200 or 206; with 200 the answer to a resumed request is the whole file. */
  status?: number;
  /** The answer doesn't tell its length. */
  isEndless?: boolean;
  /** The file's tag. */
  version?: string;
  /** What the answer says that it is. */
  type?: string;
}

const served = new Map<string, Faults & { content: Uint8Array<ArrayBuffer> }>();

/** The device's own download code, with a server in memory. */
export const fake = {
  /** Every request so far; `from` is the byte that a resumed one asked for. */
  calls: [] as { url: string; headers: Record<string, string>; from: number }[],
  /** What an address gives from now on. Addresses that are not served have no connection. */
  serve(url: string, content: Uint8Array | string, faults: Faults = {}) {
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content.slice();
    served.set(url, { ...faults, content: bytes });
  },
  reset() {
    served.clear();
    fake.calls.length = 0;
  },
};

export const { download, transfer, transferFrom } = downloadsOver(
  (request, onProgress, signal) =>
    receive(store, request, { fetch: answer as typeof fetch, flushed: async () => {}, onProgress, signal }),
  sizeOf,
);

const BLOCK = 16 * 1024;

async function answer(url: string, request: { headers: Record<string, string>; signal: AbortSignal }) {
  const { Range, ...headers } = request.headers;
  const from = Number(Range?.match(/\d+/)?.[0] ?? 0);
  fake.calls.push({ url, headers, from });
  const file = served.get(url);
  if (!file) throw new TypeError('Failed to fetch');
  const {
    content,
    cutAfter = Infinity,
    hangs = false,
    status = from > 0 ? 206 : 200,
    isEndless,
    version,
    type,
  } = file;
  if (status >= 400) return new Response(null, { status });
  if (status === 206 && from >= content.length) return new Response(null, { status: 416 });

  const start = status === 206 ? from : 0;
  const cut = Math.min(content.length, start + cutAfter);
  let at = start;
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>({
    start(stream) {
      request.signal.addEventListener('abort', () => stream.error(request.signal.reason), { once: true });
    },
    pull(stream) {
      if (at < cut) {
        stream.enqueue(content.slice(at, Math.min(cut, at + BLOCK)));
        at += BLOCK;
      } else if (cut === content.length) stream.close();
      else if (hangs) return new Promise<void>(() => {});
      else stream.error(new TypeError('network error'));
    },
  });
  const told = new Headers(version ? { ETag: version } : {});
  if (type) told.set('Content-Type', type);
  if (!isEndless) told.set('Content-Length', String(content.length - start));
  return new Response(body, { status, headers: told });
}
