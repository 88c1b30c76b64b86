import { SATELLITE_MAX_HACC_M } from '../../nav/mapmatch/integrity/satellite';
import type { ShownPosition } from './shownPosition';

type Seen = Pick<ShownPosition, 'source' | 'speedMps' | 'isUnderWay' | 'satelliteFix'>;

/** A place from Wi-Fi or cells, or from satellites that know it no better. */
export function isApproximate(position: Seen & Pick<ShownPosition, 'accuracyM'>): boolean {
  const { speedMps, accuracyM } = position;
  return isFromNetwork(position) && (speedMps === undefined || accuracyM >= SATELLITE_MAX_HACC_M);
}

/** How fast the car may be driving: as fast as any when it drives, or did, at a speed that nobody tells. */
export function possibleMps(position: Seen | null): number {
  if (!position) return 0;
  const { speedMps, source, isUnderWay } = position;
  if (speedMps !== undefined) return Math.abs(speedMps);
  const mayStand = !isUnderWay && (source === 'manual' || isFromNetwork(position));
  return mayStand ? 0 : Number.POSITIVE_INFINITY;
}

/** No satellites had a part in it. */
const isFromNetwork = ({ source, satelliteFix }: Seen) => source === 'gnss' && satelliteFix === undefined;
