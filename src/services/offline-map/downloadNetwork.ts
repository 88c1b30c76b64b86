import type { Unsubscribe } from '../../platform/emitter';
import { getNetwork, type NetworkState, onNetwork } from '../../platform/network';
import { isThisDevice, UPDATES_ORIGIN } from '../settings/buildSettings';

/** What large downloads need to know about the network: whether there is one, and whether it costs money. */
export type DownloadNetworkKind = 'none' | 'unmetered' | 'metered';

export function unmetered({ connected, type, expensive }: NetworkState): boolean {
  return connected !== false && (type === 'wifi' || type === 'ethernet') && !expensive;
}

export function downloadNetwork(state: NetworkState): DownloadNetworkKind {
  if (state.connected === false || state.type === 'none') return 'none';
  return unmetered(state) ? 'unmetered' : 'metered';
}

/** Maps from this very device take no network and cost nothing. */
const kindOf = (state: NetworkState, server = UPDATES_ORIGIN) =>
  server !== null && isThisDevice(server) ? 'unmetered' : downloadNetwork(state);

export async function currentDownloadNetwork(server = UPDATES_ORIGIN): Promise<DownloadNetworkKind> {
  return kindOf(await getNetwork(), server);
}

export async function isUnmetered(): Promise<boolean> {
  return (await currentDownloadNetwork()) === 'unmetered';
}

/** Both pass on every report of the device, also when nothing changed for downloads. */
export function onDownloadNetwork(listener: (kind: DownloadNetworkKind) => void): Unsubscribe {
  return onNetwork(state => listener(kindOf(state)));
}

export function onNetworkChange(listener: (unmetered: boolean) => void): Unsubscribe {
  return onDownloadNetwork(kind => listener(kind === 'unmetered'));
}
