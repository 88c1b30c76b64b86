import { expect, test } from 'vitest';
import { inSlice } from '../../monitor/idSlice';
import { afterSlice, candidatesOf, type DiscoveryRecord, freshRecord, nextBatch } from './survey';

const CAPACITY = 150;

/** Surveys a bus that carries these ids, so many times a second each. */
function surveyBus(rates: [id: number, hz: number, len?: number][], idDigits: 3 | 8 = 3) {
  let record: DiscoveryRecord = freshRecord();
  const slices: string[] = [];
  while (record.slices.length > 0) {
    const [slice] = record.slices;
    slices.push(`${slice.prefix}/${slice.bits}`);
    const ids = rates
      .filter(([id]) => inSlice(id, slice, idDigits === 3 ? 11 : 29))
      .map(([id, hz, len = 8]) => ({ id, count: hz, hz, lengths: [len], last: [] }));
    const survey = { idDigits, ids, frames: 0, durationMs: 1000, chars: 0, bufferFull: 0, other: 0 };
    record = afterSlice(record, survey, CAPACITY);
  }
  return { slices, heard: record.heard, candidates: candidatesOf(record), record };
}

test('a part of the bus that is too busy for the link is heard in halves', () => {
  const { slices, candidates } = surveyBus([
    [0x410, 60],
    [0x4a0, 70],
    [0x520, 200],
  ]);
  expect(slices).toEqual(['0/3', '1/3', '2/3', '3/3', '4/3', '8/4', '9/4', '5/3', '6/3', '7/3']);
  expect(candidates).toEqual([0x520, 0x4a0, 0x410]);
});

test('slow ids, single bytes and the answers to diagnosis are no candidates; the busiest come first', () => {
  const broadcast: [number, number, number?][] = [
    [0x300, 50],
    [0x1a0, 50],
    [0x2f0, 100],
    [0x080, 9],
    [0x090, 50, 1],
  ];
  expect(surveyBus([...broadcast, [0x7e8, 40]])).toMatchObject({
    heard: 5,
    candidates: [0x2f0, 0x1a0, 0x300],
  });
  const long: [number, number][] = [
    [0x18daf110, 40],
    [0x0cfe6c00, 20],
  ];
  expect(surveyBus(long, 8)).toMatchObject({ heard: 1, candidates: [0x0cfe6c00] });
});

test('a batch is as much as the link carries, and never empty', () => {
  const { candidates, record } = surveyBus([
    [0x100, 100],
    [0x200, 60],
    [0x300, 40],
    [0x400, 10],
    [0x500, 300],
  ]);
  const batches: number[][] = [];
  for (const tried of [[], [0x500], [0x500, 0x100, 0x300, 0x400], candidates]) {
    batches.push(nextBatch({ ...record, candidates, tried }, CAPACITY));
  }
  expect(batches).toEqual([[0x500], [0x100, 0x300, 0x400], [0x200], []]);
});
