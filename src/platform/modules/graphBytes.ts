import { call } from '../store/client';
import { type GraphBytesReader, graphReader } from '../store/graphReader';

export type { GraphBytesReader } from '../store/graphReader';

export interface GraphBytes {
  /** Sets the global `__zelGraphBytes` to a reader for the main runtime. */
  install(): void;
}

declare global {
  var __zelGraphBytes: GraphBytesReader | undefined;
}

/** Null would mean that no second runtime can read files; the navigator then runs in the main one. */
export const graphBytes: GraphBytes | null = {
  install() {
    globalThis.__zelGraphBytes = graphReader(call);
  },
};
