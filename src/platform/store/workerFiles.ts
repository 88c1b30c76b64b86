import type { Stretch } from './reader.worker';
import type { Call } from './syncFiles';
import { type Memory, type SyncRequest, syncCaller } from './syncLine';

/** What another worker needs to read large files: the page knows them, the reader reads. */
export interface FilesLine {
  memory: Memory;
  page: MessagePort;
  reader: MessagePort;
}

/** The question is a path. The page answers with a handle, the size and the numbered file. */
export type FilesRequest = SyncRequest<string> | { close: number };

/** The worker's calls, of which there are only these. */
export function callsOver({ memory, page, reader }: FilesLine): Call {
  const ask = syncCaller<string | Stretch>(memory);
  const files = new Map<number, string>();
  const calls: Partial<{ [Name in Parameters<Call>[0]]: (...args: never[]) => unknown }> = {
    openRead(path: string) {
      const [handle, size, file] = ask(request => page.postMessage(request), path).numbers;
      files.set(handle, String(file));
      return { handle, size };
    },
    read(handle: number, at: number, length: number) {
      const stretch = { file: files.get(handle)!, at, length };
      const { numbers, bytes } = ask(request => reader.postMessage(request), stretch);
      return bytes.slice(0, numbers[0]);
    },
    close(handle: number) {
      files.delete(handle);
      page.postMessage({ close: handle } satisfies FilesRequest);
    },
  };
  return (operation, ...args) => calls[operation]!(...(args as never[])) as never;
}
