/*
 * Starts crash reporting against in-memory platform fakes and checks what is sent, and that the
 * install id survives a failed write.
 */
import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => {
  // The started flag and the DSN live in module state, so each test needs freshly loaded modules.
  vi.resetModules();
});

async function startWith(change: { dsn?: string; real?: boolean }) {
  const { fake: device } = await import('../../platform/device.memory');
  const { fake: reports } = await import('../../platform/reports.memory');
  device.setExtras({ sentryDsn: change.dsn });
  device.setDevice({ real: change.real ?? true });
  // Loaded only after the fakes are set, because the DSN is read while the module loads.
  const { initSentry } = await import('./crashReports');
  initSentry();
  // The second call must add nothing, which the empty rest of the calls proves.
  initSentry();
  return reports.calls;
}

test.each([
  [{ dsn: 'https://key@reports.test/1' }, true, 'production'],
  [{ dsn: 'https://key@reports.test/1', real: false }, false, 'ci'],
  [{}, false, 'production'],
])('with %o reports go out: %s', async (change, enabled, environment) => {
  const [start, tags, ...more] = await startWith(change);
  expect(start).toEqual(['start', expect.objectContaining({ enabled, environment })]);
  expect(tags).toEqual([
    'setTags',
    expect.objectContaining({
      os: 'android',
      js_source: 'update',
      install_id: expect.stringMatching(/^[0-9a-f]{8}$/),
    }),
  ]);
  expect(more).toEqual([]);
});

test('an installation keeps its id, and a full disk keeps no app from starting', async () => {
  const { fake } = await import('../../platform/keyValue.memory');
  const { installId } = await import('./deviceTags');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  fake.failWrites(new Error('disk full'));
  // 0.5 is "0.8" in hex, and the digit 8 is padded to eight places.
  expect(installId(() => 0.5)).toBe('80000000');
  fake.failWrites(null);
  const id = installId();
  expect(installId()).toBe(id);
});
