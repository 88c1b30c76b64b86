/*
 * Compares paged reads with the plain bytes they stand for, then counts how often the source
 * behind is asked.
 */
import { expect, it, vi } from 'vitest';
import { memorySource } from '../mapmatch/graph/byteSource';
import { Rng } from '../mapmatch/particles/rng';
import { pagedSource } from './pagedSource';

it('reads what stands in the file, from few pages in memory', () => {
  // 1003 is 15 × 64 + 43, so the last page is a short one.
  const bytes = Uint8Array.from({ length: 1003 }, (_, i) => i);
  const source = memorySource(bytes);
  const read = vi.spyOn(source, 'read');
  const paged = pagedSource(source, { pageBytes: 64, maxPages: 3 });

  const random = new Rng(1);
  for (let i = 0; i < 500; i++) {
    const length = random.index(150);
    const at = random.index(bytes.length - length + 1);
    expect(paged.read(at, length)).toEqual(bytes.subarray(at, at + length));
  }
  paged.read(0, 10);
  read.mockClear();
  // 60 and 120 straddle a border: pages 1 and 2 are fetched once each, while page 0 stays among
  // the three.
  for (const at of [10, 60, 120, 20]) paged.read(at, 10);
  expect(read).toHaveBeenCalledTimes(2);
  expect(() => paged.read(1000, 4)).toThrow('short read at 1000: 3 of 4');
});
