import { getHeapStatistics } from 'node:v8';
import { type Box, type Extract, inBox } from './extract';

/** What a region's files take at most while they are made, for each way in it. Most ways are buildings. */
const BYTES_PER_WAY = 400;

/** Throws when a region is too large to be made: without memory the engine would end the process. */
export function checkMemory(
  { ways }: Extract,
  box: Box,
  availableBytes = getHeapStatistics().heap_size_limit,
): void {
  let count = 0;
  for (let way = 0; way < ways.count; way++) {
    const start = ways.start(way);
    if (start && inBox(start, box)) count++;
  }
  const neededMb = Math.ceil((count * BYTES_PER_WAY) / 1e6);
  if (neededMb * 1e6 <= availableBytes) return;
  throw new Error(
    `the region is too large: its ${count.toLocaleString('en')} ways need about ${neededMb} MB of memory, and Node ` +
      `may use ${Math.floor(availableBytes / 1e6)}. Choose a smaller area with --box W,S,E,N, or allow more with ` +
      `NODE_OPTIONS=--max-old-space-size=${neededMb}`,
  );
}
