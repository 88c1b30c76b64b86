import type { ComponentType } from 'react';
import type { reports as device } from './reports';

export type { Level, MessageContext, ReportOptions, Tags } from './reports';

const call =
  (name: string) =>
  (...args: unknown[]): void => {
    fake.calls.push([name, ...args]);
  };

export const reports: typeof device = {
  start: call('start'),
  exception: call('exception'),
  message: call('message'),
  breadcrumb: call('breadcrumb'),
  log: { info: call('log.info'), warn: call('log.warn') },
  setTags: call('setTags'),
  count: call('count'),
  gauge: call('gauge'),
  distribution: call('distribution'),
  wrapRoot: <Props extends object>(root: ComponentType<Props>) => root,
  pauseHangTracking: call('pauseHangTracking'),
  resumeHangTracking: call('resumeHangTracking'),
};

export const fake = {
  /** Everything that would go out: ["count", "trips", 1]. */
  calls: [] as unknown[][],
  reset(): void {
    fake.calls = [];
  },
};
