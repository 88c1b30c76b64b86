import { joined } from './bytes';
import { decodeRecords, encodeRecord } from './journal';
import type { Call } from './syncFiles';

/** Grown by more than this and twice its content, the journal is written anew. */
const SLACK = 256 * 1024;

export interface Texts {
  get(key: string): string | null;
  set(key: string, text: string): void;
}

/**
 * Texts under keys, all in memory and in a journal file: one record for each change, appended before `set`
 * returns. `found`: what the file held at the start; null: there was none. A cut record at its end was never whole.
 */
export function openTexts(
  call: Call,
  path: string,
  found = call('exists', path) ? call('readFile', path) : null,
): Texts {
  const texts = new Map<string, string>();
  let isWhole = true;
  if (found) {
    const { records, end } = decodeRecords(found);
    for (const [key, text] of records as [string, string][]) texts.set(key, text);
    isWhole = end === found.length;
  }
  /** 0 while nothing can be appended. */
  let handle = 0;
  let size = 0;
  let limit = 0;

  const content = () => joined([...texts].map(entry => encodeRecord(entry)));
  const reopen = (contentBytes: number) => {
    if (handle) call('close', handle);
    handle = 0;
    handle = call('openAppend', path);
    size = call('sizeOf', path) ?? 0;
    limit = 2 * contentBytes + SLACK;
  };

  const writeAnew = () => {
    const bytes = content();
    call('writeFile', path, bytes);
    reopen(bytes.length);
  };

  if (isWhole) reopen(content().length);
  // Nothing may be appended behind a damaged record: it would never be read. Many short runs make a long file, too.
  if (!isWhole || size >= limit) {
    try {
      writeAnew();
    } catch (error) {
      // The texts can be read all the same, and the next change tries again.
      console.warn('the texts stay as they were', error);
    }
  }
  return {
    get: key => texts.get(key) ?? null,
    set(key, text) {
      if (texts.get(key) === text) return;
      if (!handle) writeAnew();
      const line = encodeRecord([key, text]);
      call('write', handle, line);
      texts.set(key, text);
      size += line.length;
      if (size < limit) return;
      try {
        writeAnew();
      } catch {
        // The text is stored, if in a longer file than need be; a later change tries again.
        limit += SLACK;
      }
    },
  };
}
