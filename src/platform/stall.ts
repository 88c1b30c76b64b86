import { PlatformError } from './errors';

/** A connection that moves no byte either way for so long is given up. */
const STALL_MS = 60_000;

export interface StallWatch {
  moved(): void;
  stop(): void;
}

export function watchForStall(giveUp: () => void): StallWatch {
  let timer = setTimeout(giveUp, STALL_MS);
  return {
    moved() {
      clearTimeout(timer);
      timer = setTimeout(giveUp, STALL_MS);
    },
    stop: () => clearTimeout(timer),
  };
}

export const stalled = (url: string) =>
  new PlatformError('timeout', `nothing moved for ${STALL_MS / 1000} s: ${url}`);
