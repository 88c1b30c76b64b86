/*
 * Leaves a breadcrumb for every link event and sends a warning message only for errors and for
 * failed probes that no reconnecting follows. The link's snapshot is read as the event arrives,
 * for the error code or the details of a car whose VIN stayed unread.
 */
import { reports } from '../../platform/reports';
import type { LinkEvent, LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { RECONNECTING } from '../../vehicle/link/sessionRunner';
import { adapterModel } from '../reports/telemetryReporter';

/** Tells the developers what kept drivers from connecting. */
export function linkReporter(link: { getSnapshot(): LinkSnapshot }): (event: LinkEvent) => void {
  // Never reset, so a reporter sends one message about Bluetooth being off; repeats leave only
  // their breadcrumb.
  let isBluetoothOffTold = false;
  return ({ type, detail }) => {
    const message = detail === undefined ? type : `${type}: ${detail}`;
    const isError = type === 'error';
    reports.breadcrumb({ category: 'vehicle-link', message, level: isError ? 'error' : 'info' });
    if (type === 'vin' && detail?.startsWith('not read after')) reportUnreadVin(detail, link.getSnapshot());

    const isBluetoothOff = isError && link.getSnapshot().error?.code === 'bluetooth-off';
    if (isBluetoothOff && isBluetoothOffTold) return;
    isBluetoothOffTold ||= isBluetoothOff;
    // A failed probe without any detail also counts as given up.
    const isGivenUp = type === 'probe-failed' && !detail?.endsWith(RECONNECTING);
    if (isError || isGivenUp) reports.message(`vehicle-link ${type}: ${detail ?? ''}`, 'warning');
  };
}

function reportUnreadVin(detail: string, snapshot: LinkSnapshot): void {
  const { adapter, vehicle } = snapshot;
  reports.log.warn(`vin ${detail}`, {
    adapter: adapter?.name ?? '',
    model: adapterModel(snapshot),
    elm: adapter?.elmVersion ?? '',
    protocol: vehicle?.protocol ?? '',
  });
}
