import { useSyncExternalStore } from 'react';
import { STORE_BUILD } from '../services/settings/buildSettings';
import { isDeveloperUnlocked, subscribeDeveloperUnlocked } from '../services/settings/preferences';

const isOpen = () => !STORE_BUILD || isDeveloperUnlocked();

/** Whether this driver is shown the developer tools. Links may reach into them only then. */
export function useDeveloperTools(): boolean {
  return useSyncExternalStore(subscribeDeveloperUnlocked, isOpen, isOpen);
}
