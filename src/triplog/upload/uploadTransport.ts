import type { Unsubscribe } from '../../platform/emitter';
import type { Uri } from '../../platform/files';
import * as files from '../../platform/files';
import type { HttpAnswer } from '../../platform/http';
import * as http from '../../platform/http';
import { getNetwork, onNetwork } from '../../platform/network';
import { getSecret, removeSecret, setSecret } from '../../platform/secure';
import { fileBlocks, writeBlock } from '../fileBlocks';

/** The device's part in uploading trip files. */

export type { HttpAnswer };

const PART_FILE = `${files.cacheUri}/trip-upload-part.bin`;
const CODE_SECRET = 'trip-upload-code';

export async function get(url: string, headers: Record<string, string>): Promise<HttpAnswer> {
  return fromServer(await http.get(url, { headers }));
}

export async function post(url: string, headers: Record<string, string>, body?: string): Promise<HttpAnswer> {
  return fromServer(await http.post(url, headers, body));
}

export async function putFile(url: string, file: Uri, headers: Record<string, string>): Promise<HttpAnswer> {
  return fromServer(await http.putFile(url, file, headers));
}

/** Another server may say yes to anything, and know the tester as well, without keeping the log. */
function fromServer(answer: HttpAnswer): HttpAnswer {
  if (answer.redirected) throw new Error("the answer was not the upload server's");
  return answer;
}

export function sizeOf(file: Uri): number {
  return files.sizeOf(file) ?? 0;
}

export interface FilePart {
  file: Uri;
  offset: number;
  length: number;
}

/** Sends a stretch of a file by way of a copy: the platform uploads whole files only. */
export async function putPart(
  url: string,
  part: FilePart,
  headers: Record<string, string>,
): Promise<HttpAnswer> {
  try {
    await copyPart(part);
    return await putFile(url, PART_FILE, headers);
  } finally {
    if (files.exists(PART_FILE)) files.remove(PART_FILE);
  }
}

async function copyPart({ file, offset, length }: FilePart): Promise<void> {
  const part = files.openWrite(PART_FILE);
  let copied = 0;
  try {
    for await (const block of fileBlocks(() => files.openRead(file), offset, length)) {
      await writeBlock(part, block);
      copied += block.length;
    }
  } finally {
    part.close();
  }
  if (copied < length) throw new Error(`short read at ${offset + copied} of ${file}`);
}

export type NetworkKind = 'none' | 'wifi' | 'cellular' | 'other';

/** A cable counts as Wi-Fi: neither costs by the byte. */
export async function networkKind(): Promise<NetworkKind> {
  const { connected, type } = await getNetwork();
  if (connected === false || type === 'none') return 'none';
  if (type === 'wifi' || type === 'ethernet') return 'wifi';
  return type === 'cellular' ? 'cellular' : 'other';
}

export function onNetworkChange(listener: () => void): Unsubscribe {
  return onNetwork(() => listener());
}

export interface UploadSecrets {
  get(): Promise<string | null>;
  set(code: string): Promise<void>;
  clear(): Promise<void>;
}

export const uploadSecrets: UploadSecrets = {
  get: () => getSecret(CODE_SECRET),
  set: code => setSecret(CODE_SECRET, code),
  clear: () => removeSecret(CODE_SECRET),
};
