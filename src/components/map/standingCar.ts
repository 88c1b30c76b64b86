import { useMemo, useRef } from 'react';
import { type CarPose, dotOnCar } from '../../config/mapParkedCar';
import { useParkedCar } from '../../providers/position';
import { useNews, useRuntime } from '../../providers/runtime';
import { possibleMps } from '../../services/position/possibleSpeed';
import { type PlacedMark, STANDING_MPS } from './placingSteps';

/** The car as the driver placed it, or where it was parked. */
export function useStandingCar(placedMark: PlacedMark | null): CarPose | null {
  const parked = useParkedCar();
  const placed = useMemo(() => {
    if (!placedMark || placedMark.draft || placedMark.headingRad === null) return null;
    return { ...placedMark.at, headingRad: placedMark.headingRad };
  }, [placedMark]);
  return placed ?? parked;
}

/** Whether the dot would hide the standing car. */
export function useDotOnCar(car: CarPose | null, zoom: number): boolean {
  const { subscribe, getSnapshot } = useRuntime().position;
  const wasOn = useRef(false);
  const look = () => {
    const position = getSnapshot();
    const before = { zoom, wasOn: wasOn.current };
    const isStanding = position !== null && possibleMps(position) < STANDING_MPS;
    wasOn.current = car !== null && isStanding && dotOnCar(position, car, before);
    return wasOn.current;
  };
  return useNews({ subscribe, getSnapshot: look }, Object.is);
}
