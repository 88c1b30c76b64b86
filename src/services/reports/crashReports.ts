import { device } from '../../platform/device';
import { reports } from '../../platform/reports';
import { extraString } from '../settings/buildSettings';
import { deviceTags, sentryEnvironment } from './deviceTags';
import { scrubBreadcrumb, scrubEvent, scrubLog } from './scrub';
import type { MetricSink } from './telemetryReporter';

/** The address of the crash-report service; without one nothing is reported. */
export const SENTRY_DSN = extraString('sentryDsn');

let started = false;

/** Every way into the app calls this; the first call counts. */
export function initSentry(): void {
  if (started) return;
  started = true;
  reports.start({
    dsn: SENTRY_DSN,
    enabled: SENTRY_DSN !== null && device.real,
    environment: sentryEnvironment(),
    scrubEvent,
    scrubBreadcrumb,
    scrubLog,
  });
  reports.setTags(deviceTags());
}

/** Figures are never worth a failure. */
const quietly =
  <Args extends unknown[]>(send: (...args: Args) => void) =>
  (...args: Args): void => {
    try {
      send(...args);
    } catch {
      // The service's client is broken; it has nobody to tell.
    }
  };

export const sentryMetricSink: MetricSink = {
  count: quietly(reports.count),
  gauge: quietly(reports.gauge),
  distribution: quietly(reports.distribution),
};
