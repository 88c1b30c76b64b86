import { PlatformError, tooLong } from './errors';
import * as files from './files.memory';
import type { GetOptions, HttpAnswer } from './http';
import type { Uri } from './store/syncFiles';

export interface HttpRequest {
  method: 'GET' | 'POST' | 'PUT';
  url: string;
  headers: Record<string, string>;
  /** The text of a post, or the sent file's content. */
  body?: string | Uint8Array;
}

type Server = (request: HttpRequest) => HttpAnswer | Promise<HttpAnswer>;

const offline: Server = ({ url }) => {
  throw new PlatformError('network', `no connection: ${url}`);
};
let server = offline;

export const fake = {
  /** Every request so far, oldest first. */
  calls: [] as HttpRequest[],
  /** Answers all requests from now on; throw a `PlatformError` to fail one. Without a server all fail with "network". */
  serve(next: Server) {
    server = next;
  },
  reset() {
    server = offline;
    fake.calls.length = 0;
  },
};

export async function get(
  url: string,
  { headers = {}, signal, maxBytes = Infinity }: GetOptions = {},
): Promise<HttpAnswer> {
  const answer = await send({ method: 'GET', url, headers }, signal);
  if (answer.body.length > maxBytes) throw tooLong(url, maxBytes);
  return answer;
}

export async function post(url: string, headers: Record<string, string>, body?: string): Promise<HttpAnswer> {
  return send({ method: 'POST', url, headers, body });
}

export async function putFile(url: string, file: Uri, headers: Record<string, string>): Promise<HttpAnswer> {
  return send({
    method: 'PUT',
    url,
    headers,
    body: new Uint8Array(await files.readAsync(file, 0, Infinity)),
  });
}

function send(request: HttpRequest, signal?: AbortSignal): Promise<HttpAnswer> {
  fake.calls.push(request);
  return new Promise((resolve, reject) => {
    const abort = () => reject(new PlatformError('abort', `aborted: ${request.url}`));
    if (signal?.aborted) return abort();
    signal?.addEventListener('abort', abort, { once: true });
    Promise.resolve(request).then(server).then(resolve, reject);
  });
}
