import type { TileEdge } from '../mapmatch/graph/edge';
import { EdgeFlag, Oneway, RoadClass } from '../mapmatch/graph/graphFormat';
import type { SpeedLimit } from './speedAhead';

/** Limits of Ukraine in km/h where no sign says otherwise. */
export const DEFAULT_LIMITS = { urban: 50, livingStreet: 20, motorway: 130, rural: 90 };

/** The limit of a road: from the map, else by the kind of road; null when neither tells. */
export function edgeLimit(
  edge: Pick<TileEdge, 'cls' | 'oneway' | 'flags' | 'maxspeedKph'>,
): SpeedLimit | null {
  const { cls, oneway, flags, maxspeedKph } = edge;
  if (!(flags & EdgeFlag.attributes) || flags & EdgeFlag.minorService) return null;
  if (maxspeedKph > 0) return { kph: maxspeedKph, tagged: true };
  const byKind = (kph: number): SpeedLimit => ({ kph, tagged: false });
  if (cls === RoadClass.livingStreet) return byKind(DEFAULT_LIMITS.livingStreet);
  if (cls === RoadClass.motorway) return byKind(DEFAULT_LIMITS.motorway);
  if (flags & EdgeFlag.urban) return byKind(DEFAULT_LIMITS.urban);
  // One half of a divided main road: 90 or 110, depending on what divides it, which the map doesn't tell.
  const isMain = cls === RoadClass.trunk || cls === RoadClass.primary;
  if (isMain && oneway !== Oneway.none && !(flags & (EdgeFlag.link | EdgeFlag.roundabout))) return null;
  return byKind(DEFAULT_LIMITS.rural);
}

const SLOW_FOR_LIMIT_MPS2 = 1.5;

/** The way a driver needs to brake gently from one speed to a lower one. */
export function slowingM(fromKph: number, toKph: number): number {
  if (toKph >= fromKph) return 0;
  const [from, to] = [fromKph / 3.6, toKph / 3.6];
  return (from * from - to * to) / (2 * SLOW_FOR_LIMIT_MPS2);
}
