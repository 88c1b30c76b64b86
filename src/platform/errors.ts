export type PlatformErrorKind =
  | 'missing'
  | 'space'
  | 'http'
  | 'network'
  | 'timeout'
  | 'abort'
  | 'resume'
  | 'changed'
  | 'denied'
  | 'unavailable'
  | 'failed';

/** What the device could not do. Callers decide by `kind`; the message is for logs. */
export class PlatformError extends Error {
  override readonly name = 'PlatformError';

  constructor(
    readonly kind: PlatformErrorKind,
    message: string,
    /** The server's answer, with the kind "http". */
    readonly status?: number,
  ) {
    super(message);
  }
}

export function httpError(status: number): PlatformError {
  return new PlatformError('http', `HTTP ${status}`, status);
}

export function tooLong(url: string, maxBytes: number): PlatformError {
  return new PlatformError('failed', `an answer of more than ${maxBytes} bytes: ${url}`);
}

/** What whatever was thrown says, for logs: promises may reject with anything. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
