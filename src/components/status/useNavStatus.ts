import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useT } from '../../i18n/provider';
import { usePositionPermission } from '../../providers/position';
import { sameBy, useNews, useRuntime, useVehicleLinkValue } from '../../providers/runtime';
import { type AdapterStatus, adapterStatusOf } from '../../services/navigation/adapterStatus';
import { speaksFromM } from '../../services/position/dotReach';
import { isApproximate, possibleMps } from '../../services/position/possibleSpeed';
import type { ShownPosition } from '../../services/position/shownPosition';
import { usePalette } from '../../theme/palette';
import { driveStatus, type LinkBadge, linkBadgeOf, type NavStatus, navStatusFrom } from './navStatus';

/** After so long a search for the car is no good sign any more. */
export const BADGE_BUSY_MAX_MS = 25_000;

/** Its words and colours are always those of the moment; its position is as new as what is `shown` of it. */
export function useNavStatus(
  shown: (position: ShownPosition | null) => readonly unknown[] = () => [],
): NavStatus {
  const isSame = sameBy((position: ShownPosition | null) => [
    position === null,
    position?.trust,
    position?.source,
    position?.waitingForCar,
    position !== null && isApproximate(position),
    hasLostSight(position),
    ...shown(position),
  ]);
  const source = useRuntime().position;
  const position = useNews(source, isSame);
  const { subscribe, getSatellites } = source;
  const satellites = useSyncExternalStore(subscribe, getSatellites, getSatellites);
  const adapter = useAdapterStatus();
  const protocolSearch = useVehicleLinkValue(link => link.protocolSearch);
  const palette = usePalette();
  const { t } = useT();
  return useMemo(
    () => navStatusFrom(position, adapter, protocolSearch, palette, t, satellites),
    [position, adapter, protocolSearch, palette, t, satellites],
  );
}

/** The status for the home screen, where it stands above the route. */
export function useDriveStatus(shown?: Parameters<typeof useNavStatus>[0]): NavStatus {
  const nav = useNavStatus(shown);
  const { subscribe, getSnapshot } = useRuntime().routes;
  const read = () => getSnapshot()?.guidance?.state === 'unsure';
  const isUnsure = useNews({ subscribe, getSnapshot: read }, Object.is) || hasLostSight(nav.position);
  const isLocationOff = usePositionPermission().permission?.granted === false;
  return driveStatus(nav, { isLocationOff, isUnsure }, usePalette(), useT().t);
}

/** The car was under way when it was last heard of, or may be at more than one junction. */
function hasLostSight(position: ShownPosition | null): boolean {
  return (
    position !== null && (possibleMps(position) === Number.POSITIVE_INFINITY || speaksFromM(position) > 0)
  );
}

export function useAdapterStatus(): AdapterStatus {
  return useVehicleLinkValue(adapterStatusOf);
}

export function useLinkBadge(): LinkBadge {
  const badge = useVehicleLinkValue(linkBadgeOf);
  const tryingSinceMs = useVehicleLinkValue(link => link.tryingSinceMs);
  /** The attempt whose time has run out. */
  const [overdue, setOverdue] = useState<number | null>(null);
  useEffect(() => {
    if (tryingSinceMs === null) return;
    // The clock may have been set back since.
    const triedMs = Math.max(0, Date.now() - tryingSinceMs);
    const leftMs = Math.max(0, BADGE_BUSY_MAX_MS - triedMs);
    const timer = setTimeout(() => setOverdue(tryingSinceMs), leftMs);
    return () => clearTimeout(timer);
  }, [tryingSinceMs]);
  const isOverdue = tryingSinceMs !== null && tryingSinceMs === overdue;
  return badge === 'busy' && isOverdue ? 'bad' : badge;
}
