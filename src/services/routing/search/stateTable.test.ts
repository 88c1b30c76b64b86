import { expect, it } from 'vitest';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { MinHeap, StateTable } from './stateTable';

it('finds each of many states again, whatever tile its road lies in', () => {
  const random = new Rng(4);
  const table = new StateTable();
  const rows = new Map<number, number>();
  while (rows.size < 20_000) {
    const key = 2 * (random.index(100_000) * 65_536 + random.index(300)) + random.index(2);
    if (!rows.has(key)) rows.set(key, table.add(key, rows.size, 1, -1));
  }
  for (const [key, row] of rows) {
    expect(table.find(key)).toBe(row);
    expect(table.g[row]).toBe(row);
    expect(table.find(key + 1)).toBe(rows.get(key + 1) ?? -1);
  }
});

it('gives out the smallest first', () => {
  const random = new Rng(5);
  const heap = new MinHeap();
  const keys = Array.from({ length: 3000 }, () => random.index(500));
  keys.forEach((key, i) => {
    heap.push(key, i);
  });
  const out = keys.map(() => keys[heap.pop()!]);
  expect(out).toEqual(keys.toSorted((a, b) => a - b));
  expect([heap.pop(), heap.peekKey(), heap.size]).toEqual([undefined, Number.POSITIVE_INFINITY, 0]);
});
