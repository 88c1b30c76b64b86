import type { LinkSnapshot, LinkState } from '../../vehicle/link/linkSnapshot';

/** Whether an adapter is there, in the three words that drivers care for. */
export type AdapterStatus = 'on' | 'searching' | 'off';

const STATUS: Record<LinkState, AdapterStatus> = {
  idle: 'off',
  connecting: 'searching',
  probing: 'searching',
  initializing: 'searching',
  reconnecting: 'searching',
  polling: 'on',
  standby: 'on',
  error: 'off',
};

export function adapterStatusOf({
  link,
  protocolSearch,
}: Pick<LinkSnapshot, 'link' | 'protocolSearch'>): AdapterStatus {
  return protocolSearch ? 'searching' : STATUS[link];
}
