import type { Failure, Line, SyncRequest } from './channel';
import type { DownloadRequest } from './receive';

/** What the page asks of the file worker without waiting for it. */
export interface AsyncCalls {
  info(path: string): Promise<{ size: number; md5: string }>;
  readAt(path: string, offset: number, length: number): Promise<ArrayBuffer>;
  writeFile(path: string, bytes: Uint8Array): Promise<void>;
  read(handle: number, offset: number, length: number): Promise<ArrayBuffer>;
  write(handle: number, bytes: Uint8Array): Promise<void>;
  /** The browser's own view of a file, whose bytes stay on the disk. */
  snapshot(path: string): Promise<File>;
  receive(request: DownloadRequest): Promise<boolean>;
}

export interface AsyncRequest {
  ask: number;
  operation: keyof AsyncCalls;
  args: unknown[];
}

export type ToWorker =
  { open: Line } | { connect: MessagePort; line: Line } | { abort: number } | AsyncRequest | SyncRequest;

export type FromWorker =
  | { ready: true }
  | { broken: Failure }
  | { takenOver: true }
  | { gone: true }
  | { progress: number; bytesWritten: number; version?: string }
  | { answer: number; value?: unknown; failure?: Failure };
