import {
  createContext,
  type ReactNode,
  use,
  useCallback,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { getAppState, onAppState } from '../platform/appState';
import { location, type PermissionAnswer } from '../platform/permissions';
import type { StoredPose } from '../services/position/calibrationStore';
import type { NavigatorService } from '../services/position/navigatorService';
import type { ShownPosition } from '../services/position/shownPosition';
import { useRuntime } from './runtime';

interface PositionPermission {
  /** Null until the first answer. */
  permission: PermissionAnswer | null;
  /** Asks the driver. */
  requestPermission(): Promise<PermissionAnswer>;
}

const PermissionContext = createContext<PositionPermission | null>(null);

/**
 * Follows the position while the app is in front. Without `gnss` it leaves that to others, as the car's screen does,
 * which shows the map while the phone is dark.
 */
export function PositionProvider({ gnss = true, children }: { gnss?: boolean; children: ReactNode }) {
  const { position } = useRuntime();
  const [permission, setPermission] = useState<PermissionAnswer | null>(null);

  useEffect(() => (gnss ? followInFront(position, setPermission) : undefined), [gnss, position]);

  const requestPermission = useCallback(async () => {
    const answer = await position.requestPermission();
    setPermission(answer);
    // The app may have left the front meanwhile; it starts when it comes back.
    if (answer.granted && getAppState() !== 'background') await position.start();
    return answer;
  }, [position]);

  const value = useMemo(() => ({ permission, requestPermission }), [permission, requestPermission]);
  return <PermissionContext value={value}>{children}</PermissionContext>;
}

/** The dot; null before the first position. */
export function usePosition(): ShownPosition | null {
  if (!use(PermissionContext)) throw new Error('usePosition must be used within PositionProvider');
  const { subscribe, getSnapshot } = useRuntime().position;
  return useSyncExternalStore(subscribe, getSnapshot, getSnapshot);
}

export function usePositionPermission(): PositionPermission {
  const value = use(PermissionContext);
  if (!value) throw new Error('usePositionPermission must be used within PositionProvider');
  return value;
}

/** The car where it was left, while it doesn't answer. */
export function useParkedCar(): StoredPose | null {
  const { subscribe, getParkedCar } = useRuntime().position;
  return useSyncExternalStore(subscribe, getParkedCar, getParkedCar);
}

function followInFront(position: NavigatorService, onPermission: (answer: PermissionAnswer) => void) {
  // Counts the times in front: an answer that comes after the app has left must not start the sensors.
  let visit = 0;
  const begin = async () => {
    const own = ++visit;
    const answer = await position.getPermission();
    if (own !== visit) return;
    onPermission(answer);
    await position.start();
  };
  const arrive = () => {
    begin().catch(error => console.warn('location permission unknown', error));
  };
  const leave = () => {
    visit++;
    position.stop();
  };
  const arriveIfInFront = () => getAppState() !== 'background' && arrive();
  arriveIfInFront();
  const ends = [
    onAppState(state => {
      if (state === 'active') arrive();
      else if (state === 'background') leave();
    }),
    // In a browser the driver can allow it without leaving the page.
    location.onChange(arriveIfInFront),
  ];
  return () => {
    for (const end of ends) end();
    leave();
  };
}
