/*
 * Checks which failures of a map download are worth another try, by error kind and, for HTTP
 * errors, by status.
 */
import { expect, it } from 'vitest';
import { httpError, PlatformError } from '../../platform/errors';
import type { MapDownloadJob } from './downloadJob';
import { isPassing } from './downloadRules';

/**
 * One file, not yet fetched; the rule reads only the index and the number of files.
 */
const job = { files: [{}], index: 0 } as MapDownloadJob;

it.each<[string, Error, boolean]>([
  ['a lost connection', new PlatformError('network', 'unexpected end of stream'), true],
  ['a silent server', new PlatformError('timeout', 'nothing received'), true],
  ['a full disk', new PlatformError('space', 'disk full'), false],
  ['a part that cannot be continued', new PlatformError('resume', 'the file is shorter'), false],
  ['a missing file', httpError(404), false],
  ['a server out of order', httpError(503), true],
])('trying again after %s may help: %s', (_, error, helps) => {
  expect(isPassing(error, job)).toBe(helps);
  // Index 1 equals the file count, so nothing is left to transfer and no error counts as passing.
  expect(isPassing(error, { ...job, index: 1 })).toBe(false);
});
