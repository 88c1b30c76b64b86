import type { Uri } from '../../platform/files';
import { MAX_UPLOAD_BYTES, PART_BYTES, partCount, partSize } from './contract';
import type { HttpAnswer, post, putFile, putPart, sizeOf } from './uploadTransport';

export interface Transport {
  putFile: typeof putFile;
  putPart: typeof putPart;
  sizeOf: typeof sizeOf;
  post: typeof post;
}

export interface Log {
  baseUrl: string;
  fileName: string;
  uri: Uri;
  /** The tester's. */
  code: string;
}

/** Sends one file, a large one in parts, and gives the answer that decides. */
export async function sendLog(
  transport: Transport,
  { baseUrl, fileName, uri, code }: Log,
): Promise<HttpAnswer> {
  const url = `${baseUrl}/logs/${encodeURIComponent(fileName)}`;
  const size = transport.sizeOf(uri);
  const asBytes = { ...authorization(code), 'Content-Type': 'application/octet-stream' };
  if (size <= MAX_UPLOAD_BYTES) return transport.putFile(url, uri, asBytes);

  const logSize = { 'X-Log-Size': String(size) };
  const start = await transport.post(`${url}/parts`, { ...authorization(code), ...logSize });
  if (start.status !== 201) return start;
  const upload = encodeURIComponent(JSON.parse(start.body).uploadId);

  const parts: unknown[] = [];
  for (let part = 1; part <= partCount(size); part++) {
    const answer = await transport.putPart(
      `${url}/parts/${part}?upload=${upload}`,
      { file: uri, offset: (part - 1) * PART_BYTES, length: partSize(size, part) },
      { ...asBytes, ...logSize },
    );
    if (answer.status !== 200) return answer;
    parts.push(JSON.parse(answer.body));
  }
  return transport.post(
    `${url}/parts/done?upload=${upload}`,
    { ...authorization(code), ...logSize, 'Content-Type': 'application/json' },
    JSON.stringify({ parts }),
  );
}

export function authorization(code: string): Record<string, string> {
  return { Authorization: `Bearer ${code}` };
}

const SHOWN_LENGTH = 200;

/** The server's reason in an answer that is no success. */
export function errorOf({ body }: Pick<HttpAnswer, 'body'>): string {
  let answer: unknown;
  try {
    answer = JSON.parse(body);
  } catch {
    // A page of HTML, perhaps.
    return body.slice(0, SHOWN_LENGTH);
  }
  const error = (answer as { error?: unknown } | null)?.error;
  if (error === undefined) return body;
  return typeof error === 'string' ? error : JSON.stringify(error);
}
