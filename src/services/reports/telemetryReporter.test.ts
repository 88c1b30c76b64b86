/*
 * Drives the telemetry reporter with link states, sensor batches and a clock moved by hand, and
 * compares the metrics that reach a recording sink, in their order.
 */
import { expect, test } from 'vitest';
import type { LinkSnapshot, LinkState } from '../../vehicle/link/linkSnapshot';
import type { SensorSnapshot } from '../../vehicle/sensors/service';
import { adapterModel, TelemetryReporter } from './telemetryReporter';

const ADAPTER = { transport: 'ble', chip: null, description: ' OBDLink MX+® ' };
/**
 * Only the fields given here exist, hence the cast; `more` can also replace the adapter.
 */
const link = (link: LinkState, more = {}) => ({ link, adapter: ADAPTER, ...more }) as unknown as LinkSnapshot;

function createReporter() {
  const sent: string[] = [];
  // Serves as count, gauge and distribution alike, so the tests see name, value and reason but not
  // the kind of metric. The trim drops the blank left by a missing reason.
  const send = (name: string, value: number, { reason = '' }: Record<string, string> = {}) =>
    sent.push(`${name} ${value} ${reason}`.trim());
  const clock = { nowMs: 1_000_000 };
  const reporter = new TelemetryReporter({
    sink: { count: send, gauge: send, distribution: send },
    nowMs: () => clock.nowMs,
  });
  return { reporter, clock, sent };
}

// States come one second apart, so three steps from connecting to polling make 3000 ms. Standby
// ends a connection attempt just as polling does, and an error after idle is no failed connection.
test.each<[LinkState[], string[]]>([
  [['connecting', 'probing', 'initializing', 'polling'], ['link.connect_ms 3000']],
  [
    ['polling', 'reconnecting', 'initializing', 'standby'],
    ['link.lost 1', 'link.connect_ms 2000'],
  ],
  [['connecting', 'error'], ['link.connect_failed 1 E42']],
  [['connecting', 'idle', 'error'], []],
])('%s', (states, metrics) => {
  const { reporter, clock, sent } = createReporter();
  for (const state of states) {
    // The error goes along with every state, so only the state may decide whether a failure is
    // counted.
    reporter.onLink(link(state, { error: { code: 'other', nativeCode: 'E42' } }));
    clock.nowMs += 1000;
  }
  expect(sent).toEqual(metrics);
});

test('the link tells its figures once a minute, whatever the sensors do', () => {
  const { reporter, clock, sent } = createReporter();
  const polling = link('polling', { stats: { speedHz: 2, latencyP50Ms: 60, errorsLastMinute: 0 } });
  // 1300 steps of 100 ms are 130 s, in which the figures must appear exactly twice.
  for (let i = 0; i < 1300; i++) {
    clock.nowMs += 100;
    reporter.onLink(polling);
  }
  const figures = ['link.poll_rate_hz 2', 'link.latency_p50_ms 60', 'link.errors_last_minute 0'];
  expect(sent).toEqual([...figures, ...figures]);
});

test('a silence of the motion sensors counts during a trip', () => {
  const { reporter, clock, sent } = createReporter();
  const sensors = { gnssRunning: true, gnssHz: 1, imuRunning: false } as SensorSnapshot;
  const after = (ms: number, run: () => void) => {
    clock.nowMs += ms;
    run();
  };
  after(0, () => reporter.onImuBatch(false));
  // This gap of 30 s comes with false and must not be counted; the next one, 4.5 s with true, must
  // be.
  after(30_000, () => reporter.onImuBatch(false));
  after(4500, () => reporter.onImuBatch(true));
  reporter.onGnssFix(true);
  reporter.onGnssFix(false);
  after(30_000, () => reporter.onSensors(sensors, true));
  after(60_000, () => reporter.onSensors({ ...sensors, gnssRunning: false }, false));
  // The gap happened first but stands last, so it is not sent at the moment it is noticed.
  expect(sent).toEqual(['gnss.fix_rate_hz 1', 'gnss.satellite_share 0.5', 'service.foreground_gap_s 4.5']);
});

test('adapters are told apart by their kind', () => {
  // Outer blanks, capitals and the ® sign must not make one adapter look like two.
  expect(adapterModel(link('idle'))).toBe('obdlink mx+');
  expect(adapterModel(link('idle', { adapter: null }))).toBe('unknown');
});
