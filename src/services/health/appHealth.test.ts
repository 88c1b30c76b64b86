/*
 * Runs AppHealth against a fake phone, clock and report sink, and checks the text that healthNotes
 * makes of runs and system reports. startHealth sets the launch facts first, because the
 * constructor reads them, and then collects the notes and rows that reach the recorder. The
 * monotonic clock and the timers are separate fakes: a test that needs a processor figure must
 * advance both. The wall times of all sample runs hang on LAUNCH_MS, so the expected texts follow
 * from it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake as clock } from '../../platform/clock.memory';
import {
  type HealthReport,
  type PreviousRun,
  fake as phone,
} from '../../platform/modules/sensorCapture.memory';
import { fake as reports } from '../../platform/reports.memory';
import type { AppStatsRow } from '../../triplog/rows';
import { AppHealth } from './appHealth';
import { previousRunNote, reportNote } from './healthNotes';

/**
 * Months count from 0, so this is 14 March 2025, 07:15 UTC.
 */
const LAUNCH_MS = Date.UTC(2025, 2, 14, 7, 15);
/**
 * Last seen at 07:13:30. The headroom of -1 counts as unknown and so is missing from the expected
 * note.
 */
const PREVIOUS: PreviousRun = {
  wallMs: LAUNCH_MS - 90_000,
  appState: 'background',
  context: 'recording k7m2qp',
  footprintMb: 310.4,
  headroomMb: -1,
  thermal: 'serious',
  memoryWarnings: 2,
};
/**
 * Dated 5 s before the last sign of life, which is within the 10 s that AppHealth allows.
 */
const KILLED: HealthReport = {
  kind: 'exit',
  atMs: PREVIOUS.wallMs - 5000,
  reason: 'low memory',
  importance: 'service',
  pssMb: 300,
};

let health: AppHealth;

beforeEach(() => {
  vi.useFakeTimers();
  phone.reset();
  reports.reset();
  // One second after the launch uptime of 9,000,000 µs that startHealth sets, hence "launched 1 s
  // before this".
  clock.setUs(10_000_000);
});
afterEach(() => {
  health.stop();
  clock.reset();
  vi.useRealTimers();
});

async function startHealth(launch: Partial<typeof phone.launch> = {}) {
  phone.launch = { ...phone.launch, wallMs: LAUNCH_MS, uptimeUs: 9_000_000, ...launch };
  const notes: string[] = [];
  const rows: AppStatsRow[] = [];
  health = new AppHealth({
    recorder: {
      getSnapshot: () => ({ state: 'recording', current: { id: 'abc' } }),
      appStats: row => rows.push(row),
      note: text => notes.push(text),
    },
  });
  health.start();
  // A second start must change nothing; otherwise the rows and calls counted below would double.
  health.start();
  await vi.advanceTimersByTimeAsync(0);
  return { notes, rows };
}

test('every five seconds the trip log learns how the app does', async () => {
  const { notes, rows } = await startHealth();
  phone.stats = { ...phone.stats, cpuS: 0.5, thermal: 'unknown' };
  // The clock goes first, since the poll fired by the timer reads it. The 0.5 s of processor time
  // over 5 s make 10 percent; the first row has nothing to compare with and holds NaN.
  clock.advanceUs(5_000_000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(rows.map(({ cpuPct, thermal }) => [cpuPct, thermal])).toEqual([
    [Number.NaN, 'nominal'],
    [10, 'nominal'],
  ]);
  expect(phone.calls).toEqual(['processStats active recording abc', 'processStats active recording abc']);
  // The note quotes the last poll's figures and takes no new measurement.
  phone.emit('onMemoryWarning', { level: 'critical' });
  expect(notes).toEqual(['app memory warning (critical); 100 MB, 1000 MB to spare at the last check']);
});

test('a drive that the system cut off is reported, and told in the next trip file alone', async () => {
  // The update lies 60 s before the last sign of life, too early to explain the end. It stays out
  // of the report but still goes into the trip file.
  phone.reports = [{ ...KILLED, atMs: PREVIOUS.wallMs - 60_000, reason: 'update' }, KILLED];
  const { notes } = await startHealth({ previous: PREVIOUS, inBackground: true });
  const message = 'app ended mid-trip without notice';
  expect(reports.calls).toEqual([
    [
      'message',
      message,
      expect.objectContaining({
        tags: { ended_by: 'low memory' },
        extra: expect.objectContaining({ secondsBeforeLaunch: 90, osReports: reportNote(KILLED) }),
      }),
    ],
  ]);
  health.woken('device appeared');
  // The same reason twice is told once.
  health.woken('device appeared');
  health.tripStarted();
  // Now 71 s after launch, past the 60 s in which a reason still counts, so "too late" appears
  // nowhere.
  clock.advanceUs(70_000_000);
  health.woken('too late');
  // The second trip gets the launch line alone; the previous run was told in the first.
  health.tripStarted();
  const launched = (seconds: number) =>
    `app launched ${seconds} s before this, in the background (device appeared)`;
  expect(notes).toEqual([
    launched(1),
    'previous run: last seen 90 s before this launch, background, recording k7m2qp, 310 MB, thermal serious, ' +
      '2 memory warnings; ended without notice',
    'Android exit 2025-03-14 07:12 UTC: update, service, 300 MB PSS',
    'Android exit 2025-03-14 07:13 UTC: low memory, service, 300 MB PSS',
    launched(71),
  ]);
});

// Either change alone is enough: a context that does not begin with "recording", or an end that
// the system had announced.
test.each([{ context: 'lingering' }, { willTerminateWallMs: PREVIOUS.wallMs + 1000 }])(
  'a run that ended with %o lost no trip',
  async change => {
    await startHealth({ previous: { ...PREVIOUS, ...change } });
    expect(reports.calls).toEqual([]);
  },
);

// One case for each unit, then a clock that was set back and a time that is not known.
test.each([
  [1800_000, '30 min'],
  [10_800_000, '3.0 h'],
  [-60_000, '-60 s'],
  [Number.NaN, '?'],
])('a run last seen %s ms ago was seen %s before', (ms, text) => {
  // Measured from the last sign of life and not from the launch, so it reads 2 s in each case.
  const ended = { ...PREVIOUS, willTerminateWallMs: PREVIOUS.wallMs + 2000 };
  const note = previousRunNote(ended, PREVIOUS.wallMs + ms);
  expect(note).toContain(`last seen ${text} before`);
  expect(note).toMatch(/; the OS said it would end it 2 s after$/);
});

// Also covers the gaps and the rounding: a count of 0 is left out, a crash without fields reads
// "no detail", 2.25 s becomes 2.3 and 80.4 s becomes 80.
test.each<[HealthReport, string]>([
  [
    {
      kind: 'exits',
      fromMs: 0,
      toMs: 60_000,
      foreground: { normalAppExit: 2 },
      background: { badAccess: 0 },
    },
    'iOS exits 1970-01-01 00:00 UTC to 1970-01-01 00:01 UTC: in front normal app exit 2',
  ],
  [
    { kind: 'crash', atMs: 0, signal: '11', terminationReason: 'watchdog' },
    'iOS crash report 1970-01-01 00:00 UTC: signal 11, "watchdog"',
  ],
  [{ kind: 'crash', atMs: 0 }, 'iOS crash report 1970-01-01 00:00 UTC: no detail'],
  [{ kind: 'hang', atMs: 0, seconds: 2.25 }, 'iOS hang report 1970-01-01 00:00 UTC: 2.3 s'],
  [
    { kind: 'cpu', atMs: 0, cpuSeconds: 80.4, sampledSeconds: 100 },
    'iOS CPU report 1970-01-01 00:00 UTC: 80 s of CPU in 100 s',
  ],
])('%o', (report, note) => {
  expect(reportNote(report)).toBe(note);
});
