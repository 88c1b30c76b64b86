import { joined } from './bytes';
import { decodeRecords, encodeRecord } from './journal';
import { type Call, pathOf, type SoonCalls, type Uri } from './syncFiles';

/** Grown by more than this and twice its content, the journal is written anew. */
const SLACK = 256 * 1024;

export interface Texts {
  get(key: string): string | null;
  set(key: string, text: string): void;
  /**
   * The same for what may reach the file a moment later: the caller waits for no disk. What a full one has no room for lasts
   * until the app ends.
   */
  setSoon(key: string, text: string): void;
}

/**
 * Texts under keys, all in memory and in a journal file: one record for each change, appended before `set`
 * returns. A cut record at the end was never reported as written.
 */
export function openTexts(
  call: Call,
  file: Uri,
  writeSoon: SoonCalls['write'] = async (...all) => call('write', ...all),
): Texts {
  const path = pathOf(file);
  const texts = new Map<string, string>();
  /** The keys of texts that the file lacks. */
  const unsaved = new Set<string>();
  let isWhole = true;
  if (call('exists', path)) {
    const bytes = call('readFile', path);
    const { records, end } = decodeRecords(bytes);
    for (const [key, text] of records as [string, string][]) texts.set(key, text);
    isWhole = end === bytes.length;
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
    unsaved.clear();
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
  const isSaved = (key: string, text: string) => texts.get(key) === text && !unsaved.has(key);

  return {
    get: key => texts.get(key) ?? null,
    set(key, text) {
      if (isSaved(key, text)) return;
      if (!handle) writeAnew();
      const line = encodeRecord([key, text]);
      call('write', handle, line);
      texts.set(key, text);
      unsaved.delete(key);
      size += line.length;
      if (size < limit) return;
      try {
        writeAnew();
      } catch {
        // The text is stored, if in a longer file than need be; a later change tries again.
        limit += SLACK;
      }
    },
    setSoon(key, text) {
      if (isSaved(key, text)) return;
      texts.set(key, text);
      if (!handle) {
        unsaved.add(key);
        return;
      }
      unsaved.delete(key);
      const line = encodeRecord([key, text]);
      // The file is written anew by the next one who waits for it.
      size += line.length;
      writeSoon(handle, line).catch(error => {
        if (unsaved.size === 0) console.warn(`${key} is not stored`, error);
        unsaved.add(key);
      });
    },
  };
}
