import { expect, test } from 'vitest';
import { readDbc } from './dbcFile';

test('reads messages, signals and labels, in every spelling that carmakers use', () => {
  const dbc = readDbc(
    [
      'BO_ 533 WHEEL_SPEEDS: 8 XXX\r',
      ' SG_ FL : 7|16@0+ (0.01,-100) [0|250] "kph" XXX\r',
      ' SG_ MODE M : 32|4@1- (1.0,0.0) [0|0] ""  A,B',
      '\tSG_ PART m2 : 36|4@1+ (-1e-1,0) [0|0] "" XXX',
      '',
      'CM_ SG_ 533 FL "front: 1|2@0+ (1,0)";',
      'VAL_ 533 MODE 0 "P; or N" -1 "R"',
    ].join('\n'),
  );
  expect([...dbc.messages]).toEqual([
    [
      'WHEEL_SPEEDS',
      {
        id: 533,
        size: 8,
        sigs: { FL: [7, 16, 0, 0, 0.01, -100], MODE: [32, 4, 1, 1, 1, 0], PART: [36, 4, 1, 0, -0.1, 0] },
      },
    ],
  ]);
  expect(dbc.labels(533, 'MODE')).toEqual({ 0: 'P; or N', '-1': 'R' });
  expect(dbc.labels(533, 'FL')).toBeUndefined();
});
