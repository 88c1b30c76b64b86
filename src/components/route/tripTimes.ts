import type { RouteSnapshot } from '../../services/routing/routeSnapshot';

export interface TripTimes {
  remainingM: number;
  remainingS: number;
  /** Seconds from now to a stop; undefined while the plan doesn't know the stop. */
  toStopS(key: string): number | undefined;
}

/** What is left of the trip: from the car on, before its first position from the plan's start. */
export function tripTimes({ plan, guidance }: Pick<RouteSnapshot, 'plan' | 'guidance'>): TripTimes {
  const remainingS = guidance?.remainingS ?? plan?.durationS ?? 0;
  const elapsedS = plan ? plan.durationS - remainingS : 0;
  return {
    remainingM: guidance?.remainingM ?? plan?.lengthM ?? 0,
    remainingS,
    toStopS(key) {
      const stop = plan?.stops?.find(planned => planned.key === key);
      return stop && Math.max(0, stop.atS - elapsedS);
    },
  };
}
