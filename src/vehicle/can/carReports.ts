import type { KvStore } from '../../platform/kvStore';
import { getNamed, isFlag } from '../../platform/records';

export type ReportAttributes = Record<string, string | number>;

/** Anonymous reports of how the CAN bus of a kind of car could be read. */
export interface CarReports {
  /** The driver's choice. */
  on(): boolean;
  /** The kind of adapter, not the one in this car. */
  adapterModel(): string;
  /** Adapter model and app build: the same news is sent once for each. */
  scope(): string;
  send(message: string, attributes: ReportAttributes): void;
}

/** Sends news of these parts unless the same was sent before; `storageKey` holds what was. */
export function reportOnce(
  { store, reports }: { store: KvStore; reports: CarReports },
  storageKey: string,
  news: string[],
  report: { message: string; attributes: ReportAttributes },
): void {
  // Nothing is remembered either, so that the news goes out once reports are on.
  if (!reports.on()) return;
  const key = [...news, reports.scope()].join('|');
  const sent = getNamed<true>(store, storageKey, isFlag);
  if (sent[key]) return;
  store.setJson(storageKey, { ...sent, [key]: true });
  try {
    reports.send(report.message, report.attributes);
  } catch (error) {
    console.warn('car report not sent', error);
  }
}

/** Per cent with two decimals; −1 stands for an unknown figure. */
export function percent(share: number | null): number {
  return share !== null && Number.isFinite(share) ? Math.round(share * 10_000) / 100 : -1;
}

export function whole(value: number): number {
  return Number.isFinite(value) ? Math.round(value) : -1;
}
