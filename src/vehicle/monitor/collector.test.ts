import { expect, test } from 'vitest';
import { CanMonitorCollector, parseMonitorLine } from './collector';
import { inSlice, sliceFilter } from './idSlice';
import { formatSurvey, parseCanIds } from './surveyText';

test.each([
  ['7E8 03 41 0D 3C', 3, { id: 0x7e8, data: [3, 0x41, 0x0d, 0x3c] }],
  ['7e803410d3c', 3, { id: 0x7e8, data: [3, 0x41, 0x0d, 0x3c] }],
  ['18DAF110 03', 8, { id: 0x18daf110, data: [3] }],
  ['215', 3, { id: 0x215, data: [] }],
  ['215 1', 3, null],
  ['215 010203040506070809', 3, null],
  ['CAN ERROR', 3, null],
] as const)('reads the monitor line %s', (line, digits, frame) => {
  expect(parseMonitorLine(line, digits)).toEqual(frame);
});

test('puts cut lines together and counts the rest', () => {
  const frames: [number, number][] = [];
  const collector = new CanMonitorCollector(3, ({ id, rxUs }) => frames.push([id, rxUs]));
  collector.push('215 01 02\r21', 1);
  collector.push('5 03\r\nSTOPPED\r?\rbuffer  full\r202 0', 2);
  collector.push('4\r\r>', 3);
  collector.end(4);
  expect(frames).toEqual([
    [0x215, 1],
    [0x215, 2],
    [0x202, 3],
  ]);
  const survey = collector.survey(500);
  expect(survey).toMatchObject({ frames: 3, bufferFull: 1, other: 1 });
  expect(survey.ids[1]).toEqual({ id: 0x215, count: 2, hz: 4, lengths: [1, 2], last: [3] });
  expect(formatSurvey(survey)).toEqual([
    '2 ids, 3 frames in 0.5 s (6/s, 100 chars/s), BUFFER FULL ×1, 1 other lines',
    '202    2.0 Hz  1 B  04',
    '215    4.0 Hz  1/2 B  03',
  ]);
  expect(collector.survey(0).ids[0].hz).toBe(0);
});

test('slices of ids and their filters hold the same ids', () => {
  expect(sliceFilter({ prefix: 6, bits: 3 }, 29)).toEqual({ id: 0x18000000, mask: 0x1c000000 });
  for (const bits of [0, 3, 11]) {
    const slice = { prefix: bits && 5, bits };
    const { id: pattern, mask } = sliceFilter(slice, 11);
    for (let id = 0; id < 0x800; id++) expect(inSlice(id, slice, 11)).toBe((id & mask) === pattern);
  }
});

test('reads typed ids', () => {
  expect(parseCanIds(' 0x7e8, 7E8;215 ')).toEqual([0x7e8, 0x215]);
  for (const text of ['', ' , ', '7E8 xyz', '123456789']) expect(parseCanIds(text)).toBeNull();
});
