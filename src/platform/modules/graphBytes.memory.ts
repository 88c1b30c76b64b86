import { call } from '../files.memory';
import { graphReader } from '../store/graphReader';
import type { GraphBytes } from './graphBytes';

export const fake = {
  reset() {
    globalThis.__zelGraphBytes = undefined;
  },
};

export const graphBytes: GraphBytes | null = {
  install() {
    globalThis.__zelGraphBytes = graphReader(call);
  },
};
